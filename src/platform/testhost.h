// What tests need of the machine: a variable of the environment for a while, and the bytes of a file.
#pragma once

#include <cstdlib>
#include <fstream>
#include <iterator>
#include <optional>
#include <string>

namespace platform {

// The variable has this value while the object lives, and then what it had before, also when a test ends early.
class scoped_environment {
public:
    scoped_environment(const char* name, const std::string& value) : m_name(name) {
        if (const char* before = std::getenv(name))
            m_before = before;
        setenv(name, value.c_str(), 1);
    }
    scoped_environment(const scoped_environment&) = delete;
    ~scoped_environment() {
        if (m_before)
            setenv(m_name, m_before->c_str(), 1);
        else
            unsetenv(m_name);
    }

private:
    const char* const m_name;
    std::optional<std::string> m_before;
};

// Returns nothing for a file that can't be read.
template<class Bytes = std::string> Bytes read_bytes(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

} // namespace platform
