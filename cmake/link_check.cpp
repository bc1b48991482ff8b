// Linked with the whole of one layer and what that layer sees: a call to anything above it has no definition here.
int main()
{
    return 0;
}
