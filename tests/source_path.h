#pragma once
#include <string>

// The full path of a file of the checkout ("tests/kernels/saxpy.hsail") and of the build folder ("kcl-wave").
std::string sourcePath(const std::string& name);
std::string buildPath(const std::string& name);
