#include "TableGenerator.h"

#include <algorithm>
#include <cstdio>
#include <ostream>

namespace Helpers::Common {

const std::string& PAE_IP_PATTERN_BEGINNING = *new std::string("<QOXMCU_65>");
const std::string& PAE_IP_PATTERN_END = *new std::string("</QOXMCU_65>");

static constexpr std::array<char, 11> borderSets[] = {
    {'-', '|', '+', '+', '+', '+', '+', '+', '+', '+', '+'},
    {'-', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' '},
    {' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' '}};

TableGenerator::TableGenerator(std::initializer_list<std::string> headers)
    : headers_(headers), widths_(headers.size()), borders_(borderSets[Lines])
{
    widen(headers_);
}

TableGenerator::~TableGenerator() = default;
TableGenerator::TableGenerator(const TableGenerator&) = default;
TableGenerator& TableGenerator::operator=(const TableGenerator&) = default;

void TableGenerator::setStyle(Style style)
{
    borders_ = borderSets[style == Lines || style == Plain ? style : Framed];
}

// Cells after the last header have no column and are not shown.
void TableGenerator::widen(const Row& row)
{
    for (size_t i = 0; i < std::min(row.size(), widths_.size()); ++i)
        widths_[i] = std::max(widths_[i], row[i].size());
}

void TableGenerator::addRow(std::initializer_list<std::string> cells)
{
    rows_.emplace_back(cells);
    widen(rows_.back());
}

bool TableGenerator::removeRow(unsigned index)
{
    if (index >= rows_.size())
        return false;
    rows_.erase(rows_.begin() + index);
    updateWidths();
    return true;
}

void TableGenerator::updateWidths()
{
    std::ranges::fill(widths_, 0);
    widen(headers_);
    for (const Row& row : rows_)
        widen(row);
}

size_t TableGenerator::getTotalLineLength() const
{
    size_t length = 0;
    for (size_t width : widths_)
        length += width + 2 * padding_ + 1;
    return length;
}

std::string TableGenerator::getLine(const RowType& type) const
{
    std::string line(1, type.left);
    for (size_t i = 0; i < widths_.size(); ++i) {
        line.append(widths_[i] + 2 * padding_, borders_[0]);
        line += i + 1 < widths_.size() ? type.junction : type.right;
    }
    return line + '\n';
}

std::string TableGenerator::getRow(const Row& cells) const
{
    std::string line(1, borders_[1]);
    for (size_t i = 0; i < std::min(cells.size(), widths_.size()); ++i) {
        line.append(padding_, ' ').append(cells[i]);
        line.append(widths_[i] - cells[i].size() + padding_, ' ');
        line += borders_[1];
    }
    return line + '\n';
}

std::string TableGenerator::getHeaders(const Row& headers) const
{
    return getRow(headers);
}

std::string TableGenerator::getRows(const std::vector<Row>& rows) const
{
    std::string text;
    for (const Row& row : rows)
        text += getRow(row);
    return text;
}

std::string TableGenerator::getRowsSyslogStyle() const
{
    std::string text;
    for (const Row& row : rows_) {
        for (size_t i = 0; i < std::min(row.size(), headers_.size()); ++i) {
            text.append(headers_[i]).append(":").append(row[i]);
            text.append(std::max<size_t>(widths_[i] - row[i].size(), 1), ' ');
        }
        text += '\n';
    }
    return text;
}

std::string TableGenerator::getTitle() const
{
    return title_.empty() ? "" : title_ + ": " + std::to_string(rows_.size()) + "\n";
}

std::string TableGenerator::getCenteredTitleLine() const
{
    return title_.empty() ? "" : getCenteredTextLine(title_ + ": " + std::to_string(rows_.size()));
}

std::string TableGenerator::getCenteredTimestampLine() const
{
    return printTimestamp_ ? getCenteredTextLine(GetTimestampNowAsString()) : "";
}

std::string TableGenerator::getCenteredTextLine(const std::string& text) const
{
    size_t length = getTotalLineLength();
    if (text.empty())
        return "";
    if (text.size() > length)
        return text + "\n";
    size_t field = text.size() / 2 + length / 2;
    std::string line = " ";
    line.append(field > text.size() ? field - text.size() : 0, ' ').append(text);
    return line.append(length > field ? length - field : 1, ' ') + "\n";
}

static void removeAll(std::string& text, const std::string& part)
{
    for (size_t at = 0; (at = text.find(part, at)) != std::string::npos;)
        text.erase(at, part.size());
}

void TableGenerator::removePaeIpTags(std::string& text)
{
    if (text.find(PAE_IP_PATTERN_BEGINNING) == std::string::npos)
        return;
    removeAll(text, PAE_IP_PATTERN_BEGINNING);
    removeAll(text, PAE_IP_PATTERN_END);
}

void TableGenerator::removePaeTagsFromAllRows()
{
    for (Row& row : rows_)
        std::ranges::for_each(row, removePaeIpTags);
    updateWidths();
}

std::ostream& operator<<(std::ostream& stream, const TableGenerator& original)
{
    if (original.syslogMode_)
        return stream << original.getTitle() << original.getRowsSyslogStyle();
    TableGenerator table = original;
    table.removePaeTagsFromAllRows();
    return stream << table.getCenteredTitleLine() << table.getLine(table.rowType(2))
                  << table.getHeaders(table.headers_) << table.getLine(table.rowType(5))
                  << table.getRows(table.rows_) << table.getLine(table.rowType(8))
                  << table.getCenteredTimestampLine();
}

std::string HexToString(unsigned value, unsigned width)
{
    char text[64];
    std::snprintf(text, sizeof text, "0x%0*X", int(std::min(width, 60u)), value);
    return text;
}

std::string GetTimestampAsString(const SAaTimeOptimized* time)
{
    if (!time)
        return "";
    char text[100];
    std::snprintf(text, sizeof text, TIMESTAMP_FORMAT, time->year, time->month, time->day, time->hour,
                  time->minute, time->second, time->microsecond);
    return text;
}

std::string GetTimestampNowAsString()
{
    SAaTimeOptimized now{};
    AaUtcTimeGetWithMicroseconds(&now);
    return GetTimestampAsString(&now);
}

std::string GetIpAddrAsPAE(const char* address)
{
    return PAE_IP_PATTERN_BEGINNING + address + PAE_IP_PATTERN_END;
}

} // namespace Helpers::Common
