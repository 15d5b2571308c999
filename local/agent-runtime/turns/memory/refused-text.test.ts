/*
 * Checks how far back a conversation is cleared when refusals follow one another, by feeding each
 * result back in with another prompt and listing which number words survived.
 */
import { expect, it } from 'vitest';
import type { MemoryEntry } from './memory-entries';
import { removeTextRefusedByModelProvider } from './refused-text';

const heard = (text: string): MemoryEntry => ({
  type: 'heard',
  command_id: text,
  message: { role: 'user', content: text },
});
const told = (text: string): MemoryEntry => ({
  type: 'told',
  command_id: text,
  prompt: text,
  answer: 'Yes.',
});
const said = (text: string): MemoryEntry => ({
  type: 'said',
  messages: [{ role: 'assistant', content: text }],
});
/**
 * Blanks command_id, which repeats the text and outlives its removal; otherwise a removed prompt
 * would still count as present.
 */
const wordsLeftIn = (entries: MemoryEntry[]): string =>
  ['one', 'two', 'three', 'four']
    .filter((word) =>
      JSON.stringify(entries.map((entry) => ({ ...entry, command_id: '' }))).includes(word),
    )
    .join(' ');

it('each time the AI provider refuses the content of a conversation, one more turn is removed from the conversation', () => {
  let entries = [told('one'), heard('two'), said('Yes, two.'), heard('three')];
  const refused: string[] = [];
  for (const next of ['four', 'four', 'four']) {
    // The first pass clears the unread three; later passes find a placeholder there and reach back
    // to two, then one.
    entries = removeTextRefusedByModelProvider(entries);
    refused.push(wordsLeftIn(entries));
    entries = [...entries, heard(next)];
  }
  expect(refused).toEqual(['one two', 'one', '']);

  entries = removeTextRefusedByModelProvider([told('one'), said('Yes.'), heard('two')]);
  // An answer between two refusals resets the reach, so only three is cleared and one stays.
  entries = removeTextRefusedByModelProvider([...entries, said('Well.'), heard('three')]);
  expect(wordsLeftIn(entries)).toBe('one');

  entries = [{ type: 'summary', command_ids: [], text: 'one', plan: 'two' }, heard('three')];
  expect(
    wordsLeftIn(removeTextRefusedByModelProvider(removeTextRefusedByModelProvider(entries))),
  ).toBe('');
});
