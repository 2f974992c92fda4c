/* Tables of text cells for the debug shell and the log.

       TableGenerator table{"Name", "Value"};
       table.setTitle("Values");
       table += {"a", "1"};
       stream << table; */
#ifndef TABLE_GENERATOR_H
#define TABLE_GENERATOR_H

#include "AaBase.h"
#include "AaSysTime.h"

#ifdef __cplusplus
#include <array>
#include <initializer_list>
#include <iosfwd>
#include <string>
#include <vector>

namespace Helpers::Common {

/* These marks surround personal data (addresses) in log texts. Tables omit them. */
extern AA_CLASS const std::string& PAE_IP_PATTERN_BEGINNING;
extern AA_CLASS const std::string& PAE_IP_PATTERN_END;
inline constexpr char TIMESTAMP_FORMAT[] = "%04u-%02u-%02uT%02u:%02u:%02u.%06uZ";

class AA_CLASS TableGenerator {
public:
    enum Style { Framed = 0, Lines = 1, Plain = 2 };
    using Row = std::vector<std::string>;
    struct RowType { /* ends and junctions of a border line */
        char left, junction, right;
    };

    TableGenerator(std::initializer_list<std::string> headers);
    ~TableGenerator();
    TableGenerator(const TableGenerator&);
    TableGenerator& operator=(const TableGenerator&);

    void setTitle(const std::string& title) { title_ = title; }
    void setPadding(unsigned padding) { padding_ = padding; }
    void setStyle(Style style);
    /* Prints "header:value" pairs instead of a table. */
    void setSyslogMode(bool on) { syslogMode_ = on; }
    void setPrintingTimestamp(bool on) { printTimestamp_ = on; }

    void addRow(std::initializer_list<std::string> cells);
    void operator+=(std::initializer_list<std::string> cells) { addRow(cells); }
    bool removeRow(unsigned index); /* false if there is no such row */
    bool operator-=(unsigned index) { return removeRow(index); }

    void updateWidths();
    size_t getTotalLineLength() const;
    std::string getLine(const RowType& type) const;
    std::string getHeaders(const Row& headers) const;
    std::string getRows(const std::vector<Row>& rows) const;
    std::string getRowsSyslogStyle() const;
    std::string getTitle() const;
    std::string getCenteredTitleLine() const;
    std::string getCenteredTimestampLine() const;
    std::string getCenteredTextLine(const std::string& text) const;
    static void removePaeIpTags(std::string& text);
    void removePaeTagsFromAllRows();

    friend AA_CLASS std::ostream& operator<<(std::ostream& stream, const TableGenerator& table);

private:
    using Borders = std::array<char, 11>; /* line, separator, then top, header and bottom line as RowType */

    void widen(const Row& row);
    std::string getRow(const Row& cells) const;
    RowType rowType(size_t first) const
    {
        return {borders_[first], borders_[first + 1], borders_[first + 2]};
    }

    std::string title_;
    bool syslogMode_ = false;
    bool printTimestamp_ = false;
    Row headers_;
    std::vector<Row> rows_;
    std::vector<size_t> widths_;
    Borders borders_;
    u32 padding_ = 1;
};

AA_CLASS std::string HexToString(unsigned value, unsigned width);
AA_CLASS std::string GetTimestampNowAsString();
AA_CLASS std::string GetTimestampAsString(const SAaTimeOptimized* time); /* empty for NULL */
AA_CLASS std::string GetIpAddrAsPAE(const char* address);

} // namespace Helpers::Common
#endif

#endif
