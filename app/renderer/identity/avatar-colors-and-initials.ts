import { hashText } from './hash-text';

const avatarHues = [210, 150, 275, 25, 340, 190, 95, 55];

/** Returns a person's colors. The seed is an email address, user ID or name. */
export function avatarColorStyle(seed: string) {
  const ink = `hsl(${avatarHues[hashText(seed) % avatarHues.length]} 45% 32%)`;
  return {
    background: `color-mix(in srgb, ${ink} var(--avatar-bg-mix, 22%), var(--bg-white-0))`,
    color: `color-mix(in srgb, ${ink} var(--avatar-fg-mix, 35%), var(--text-sub-600))`,
  };
}

/** Splits by code points, because half of an emoji would be shown as a question mark. */
const firstCharacters = (text: string, count: number) => [...text].slice(0, count).join('');

export const getFirstLetters = (words: string[]): string =>
  words
    .slice(0, 2)
    .map((word) => firstCharacters(word, 1))
    .join('')
    .toUpperCase();

/** Returns up to two initials for a name or an email address. */
export function initialsOf(text: string): string {
  const words = text.trim().split(/\s+/);
  if (words.length > 1) return getFirstLetters(words);
  const [name = ''] = text.trim().split('@');
  const pieces = name.split(/[._-]+/).filter(Boolean);
  return pieces.length > 1 ? getFirstLetters(pieces) : firstCharacters(name, 2).toUpperCase();
}
