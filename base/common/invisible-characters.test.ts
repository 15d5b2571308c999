import { expect, it } from 'vitest';
import { showInvisibleCharacters } from './invisible-characters';

it.each([
  ['npm test\n\techo "grüße ✓ 你好"', 'npm test\n\techo "grüße ✓ 你好"'],
  ['echo tidy\u00a0# then; touch x', 'echo tidy⟨U+00A0⟩# then; touch x'],
  ['a\u202eb\u2066c', 'a⟨U+202E⟩b⟨U+2066⟩c'],
  ['rm\u200b\ufeff x\u3164', 'rm⟨U+200B⟩⟨U+FEFF⟩ x⟨U+3164⟩'],
  ['one\rtwo\u2028three\u001b[8m', 'one⟨U+000D⟩two⟨U+2028⟩three⟨U+001B⟩[8m'],
  ['tag \u{e0041}', 'tag ⟨U+E0041⟩'],
])(
  'showInvisibleCharacters replaces invisible characters with codes, so that %j becomes %j',
  (text, shown) => {
    expect(showInvisibleCharacters(text)).toBe(shown);
  },
);
