#pragma once

#include <array>

class CPdfObj;

// The signature widgets of a document, or the byte ranges of the signature that is being written.
class CPdfSigInfo {
public:
    static constexpr int MaxSignatures = 100;

    // Indexes outside the list give null and store nothing.
    CPdfObj* GetSignRef(int index) const;
    void SetSignRef(int index, CPdfObj* widget);

    int GetOffset0() const { return m_offset0; }
    void SetOffset0(int offset) { m_offset0 = offset; }
    // File offset of the "<" that opens the /Contents value.
    int GetLen0() const { return m_len0; }
    void SetLen0(int length) { m_len0 = length; }
    // File offset behind the ">" that closes it.
    int GetOffset1() const { return m_offset1; }
    void SetOffset1(int offset) { m_offset1 = offset; }
    // -1 until the update is complete.
    int GetLen1() const { return m_len1; }
    void SetLen1(int length) { m_len1 = length; }
    // Position in the output stream behind "/ByteRange [".
    int GetRangePos() const { return m_rangePos; }
    void SetRangePos(int pos) { m_rangePos = pos; }
    int GetSigNumber() const { return m_sigNumber; }
    void SetSigNum(int number) { m_sigNumber = number; }

private:
    std::array<CPdfObj*, MaxSignatures> m_widgets{};
    int m_rangePos = 0;
    int m_len1 = 0;
    int m_offset1 = 0;
    int m_len0 = 0;
    int m_offset0 = 0;
    int m_sigNumber = 0;
};
