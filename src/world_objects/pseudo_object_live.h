// The scene objects that stand for a pseudo object while players are near.
#pragma once

struct c_pseudo_object_live
{
};
