// The Printer Job Language: the statements before a job, which give its settings and name its language.
#pragma once

#include "drunvexa/idrunvexa.h"

#include "controller/streams/edlstream.h"

#include <map>
#include <optional>
#include <vector>

namespace DrunVexa {

class CJobReader;

// The Universal Exit Language sequence (UEL) ends a job in any language.
inline constexpr std::string_view universalExit = "\x1b%-12345X";

enum ePjlLanguage : uint32_t { ePjlPCLXL = 0, ePjlPCL5, ePjlPostScript, ePjlPDF, ePjlHPGL2, ePjlEndOfData };

// Keeps the attributes of every statement that it has read, by command. Commands are in upper case. It isn't
// thread-safe.
class IPJLParser : public DIZ::IRCObject {
public:
    struct CPjlAttributeValue {
        CEDLString modifier; // An example is "LPARM:PCL".
        CEDLString name;     // A bare value has no name.
        CEDLString value;    // The value has lost its quotes.
        bool operator==(const CPjlAttributeValue&) const = default;
    };

    static shared_ptr<IPJLParser> create(const shared_ptr<IDrunVexa>& root);
    virtual shared_ptr<IPJLParser> clone() const = 0;

    // Reads up to the first byte of the next job's data. Throws errPJL.
    virtual ePjlLanguage parse(const shared_ptr<DIZ::IInputPushbackStream>& stream) = 0;
    // Returns the attributes with the oldest first. An empty name gives all attributes of the command.
    virtual std::vector<CPjlAttributeValue> getAttributes(const CEDLString& command, const CEDLString& name) const = 0;

    // Each of these setters acts as one more SET statement.
    virtual void setPaper(const CEDLString& paper) = 0;
    virtual void setOrientation(bool landscape) = 0;
    virtual void setCopies(uint32_t copies) = 0;
    virtual void setDuplex(bool on) = 0;
    virtual void setBinding(bool shortEdge) = 0;
    virtual void setManualFeed(bool on) = 0;
    virtual void removeAttributes(const CEDLString& command, const CEDLString& name) = 0;
};

class CPjlParser : public IPJLParser {
public:
    explicit CPjlParser(const shared_ptr<IDrunVexa>& root);
    // Creates a parser with a printer's factory settings: portrait, one copy, simplex and no manual feed.
    static shared_ptr<CPjlParser> createWithDefaults(const shared_ptr<IDrunVexa>& root);
    // The copy knows what holds, but not the statements that were read. A print file can have thousands of jobs, each
    // with a copy.
    shared_ptr<CPjlParser> copyState() const;
    shared_ptr<IPJLParser> clone() const override;

    // These three return true if they found and consumed what they are named after. Otherwise the reader stays where it
    // was.
    static bool skipUEL(CJobReader& reader);
    static bool skipSeparator(CJobReader& reader); // a UEL, or a byte that stands between jobs and belongs to none
    static bool skipPrescribe(CJobReader& reader); // "!R!" up to "EXIT;"

    ePjlLanguage parse(const shared_ptr<DIZ::IInputPushbackStream>& stream) override;
    ePjlLanguage parse(CJobReader& reader);
    // Call this at the start of a job that has no header.
    void endSettingsOfJob();
    // From now on, the settings that hold do so for every job.
    void keepSettings() { m_state.defaults = m_state.settings; }
    // Returns the result of the last parse. A job that was entered as HP-GL/2 starts in that mode.
    ePjlLanguage getLanguage() const { return m_state.language; }

    std::vector<CPjlAttributeValue> getAttributes(const CEDLString& command, const CEDLString& name) const override;
    const CEDLString& getJobName() const { return m_state.jobName; } // of the last JOB statement that has one
    // Returns the value of a SET statement that still holds. A job's own settings hold up to its EOJ or, without a JOB
    // statement, up to the next header.
    std::optional<CEDLString> getSetting(const CEDLString& name) const;
    // Tells whether a setting is this word, which is given in upper case. The case in the job doesn't matter.
    bool isSetTo(const CEDLString& name, std::string_view word) const;

    void setPaper(const CEDLString& paper) override;
    void setOrientation(bool landscape) override { set("ORIENTATION", landscape ? "LANDSCAPE" : "PORTRAIT"); }
    void setCopies(uint32_t copies) override;
    void setDuplex(bool on) override { set("DUPLEX", on ? "ON" : "OFF"); }
    void setBinding(bool shortEdge) override { set("BINDING", shortEdge ? "SHORTEDGE" : "LONGEDGE"); }
    void setManualFeed(bool on) override { set("MANUALFEED", on ? "ON" : "OFF"); }
    void removeAttributes(const CEDLString& command, const CEDLString& name) override;

private:
    ePjlLanguage readHeader(CJobReader& reader);
    void set(const CEDLString& name, const CEDLString& value);

    struct CState {
        std::map<CEDLString, CEDLString> settings; // those that hold for this job, by name
        std::map<CEDLString, CEDLString> defaults; // those of every job
        CEDLString jobName;
        bool isInJob = false; // No EOJ has followed the last JOB statement.
        ePjlLanguage language = ePjlEndOfData;
    };

    const shared_ptr<IDrunVexa> m_root;
    CState m_state;
    std::map<CEDLString, std::vector<CPjlAttributeValue>> m_attributes; // all that were read or set, by command
};

} // namespace DrunVexa
