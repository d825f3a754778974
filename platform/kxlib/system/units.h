/*
 * Converts lengths by way of the inch, which is 25.4 mm or 72 points; 36 points give 0.5 inches.
 */
#pragma once

constexpr double InchesToMillimetres(double inches) { return inches * 25.4; }
constexpr double MillimetresToInches(double millimetres) { return millimetres / 25.4; }
constexpr double InchesToCentimetres(double inches) { return inches * 2.54; }
constexpr double CentimetresToInches(double centimetres) { return centimetres / 2.54; }
constexpr double PointsToInches(double points) { return points / 72; }
