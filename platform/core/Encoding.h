#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

// Texts are UTF-8 everywhere inside the program. These turn them into the forms that files have
// (the Western code page 1252, 16-bit characters) and back, and step through them by whole
// characters, so that a cut never leaves half of one.

bool IsUtf8(std::string_view bytes);

std::string FromWestern(std::string_view bytes);
// None when the code page lacks a character of the text.
std::optional<std::string> ToWestern(std::string_view text);

std::string FromUtf16(std::u16string_view text);
std::u16string ToUtf16(std::string_view text);

// For files that do not say how their texts are encoded: valid UTF-8 is taken as such, anything else
// as the Western code page. ToBytes prefers the code page, and what it writes FromBytes reads back as
// the same text.
std::string FromBytes(std::string_view bytes);
std::string ToBytes(std::string_view text);
// The same for MIDI files, which have the code page of the user's language. Where that is not the Western
// one, short texts in it often look like UTF-8, so that only the whole file tells; a text that the code
// page lacks gives none, and its file has to be UTF-8.
std::string FromMidiBytes(std::string_view bytes, bool inUtf8File);
std::optional<std::string> ToMidiBytes(std::string_view text);

// The position after the character at a position; stays within the text.
std::size_t NextCharacter(std::string_view text, std::size_t position);
std::size_t CharacterCount(std::string_view text);
// The first so many characters.
std::string_view FirstCharacters(std::string_view text, std::size_t count);
