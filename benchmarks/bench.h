#pragma once
// Figures, one a line: name, value, unit. `./bench WORD` measures those whose name holds the word.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

class BENCH {
public:
    BENCH(int argc, char** argv) : words_(argv + 1, argv + argc) {}

    // Ask before preparing what a figure needs. The answer also stands for all figures whose names begin with this one.
    bool wanted(const std::string& name) const
    {
        return words_.empty() || std::any_of(words_.begin(), words_.end(), [&](const std::string& word) {
                   return name.find(word) != name.npos || word.starts_with(name);
               });
    }
    void figure(const std::string& name, double value, const std::string& unit) const
    {
        std::printf("%-36s %12.4g  %s\n", name.c_str(), value, unit.c_str());
        std::fflush(stdout);
    }

    // The median of some runs.
    template <class Work> static double seconds(Work work, int runs = 7)
    {
        std::vector<double> times;
        for (int i = 0; i < runs; ++i) {
            const auto start = std::chrono::steady_clock::now();
            work();
            times.push_back(std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
        }
        return median(std::move(times));
    }
    static double median(std::vector<double> values)
    {
        const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
        std::nth_element(values.begin(), middle, values.end());
        return *middle;
    }

private:
    std::vector<std::string> words_;
};
