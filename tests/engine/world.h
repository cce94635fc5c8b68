/*
 * Makes the plain world a GoogleTest fixture for TEST_F.
 */
#pragma once

#include "tests/engine/plainworld.h"

#include <gtest/gtest.h>

class World : public testing::Test, public PlainWorld {};
