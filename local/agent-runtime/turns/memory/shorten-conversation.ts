import type { ModelMessage, ToolResultPart } from 'ai';
import { shortenMiddle } from '../../tools/agent-tool';
import { getCommandIds, findLastPlan, type MemoryEntry, createModelMessages } from './memory-entries';

/** Pictures cost the same, however many bytes they have. */
const PICTURE = 'x'.repeat(4_500);
const LEFT_OUT = '[Left out to make room. Call the tool again if you need this.]';
const SHOWN_CALL = 500;
const SHOWN_RESULT = 1_500;

export function countCharacters(value: unknown): number {
  const text = JSON.stringify(value, (key, part) =>
    (key === 'image' || key === 'data') && typeof part === 'string' ? PICTURE : part,
  );
  return text.length;
}

function withText(result: ToolResultPart, value: string): MemoryEntry {
  return { type: 'result', result: { ...result, output: { type: 'text', value } } };
}

/** Where that begins which came after the model's last words. */
export function findFirstUnreadEntry(entries: readonly MemoryEntry[]): number {
  return entries.findLastIndex(({ type }) => ['said', 'told', 'summary'].includes(type)) + 1;
}

/** Leaves out the oldest results that the model has read, until so many characters are free. */
export function removeOldResults(
  entries: readonly MemoryEntry[],
  characters: number,
): MemoryEntry[] {
  const unread = findFirstUnreadEntry(entries);
  let missing = characters;
  return entries.map((entry, index) => {
    if (entry.type !== 'result' || index >= unread || missing <= 0) return entry;
    const shorter = withText(entry.result, LEFT_OUT);
    const freed = countCharacters(entry) - countCharacters(shorter);
    if (freed <= 0) return entry;
    missing -= freed;
    return shorter;
  });
}

/** Of the results that the model has yet to read, those that fit into so many characters. */
export function removeOversizedResults(
  entries: readonly MemoryEntry[],
  characters: number,
): MemoryEntry[] {
  const unread = findFirstUnreadEntry(entries);
  let room = characters;
  return entries.map((entry, index) => {
    if (entry.type !== 'result' || index < unread) return entry;
    const { output } = entry.result;
    const size = countCharacters(entry);
    // The first is shortened, so that there is always something to go on with.
    const isFirst = room === characters;
    if (size <= room) {
      room -= size;
      return entry;
    }
    if (!isFirst || (output.type !== 'text' && output.type !== 'error-text')) {
      return withText(entry.result, LEFT_OUT);
    }
    room = 0;
    return withText(entry.result, shortenMiddle(output.value, Math.floor(characters / 2)));
  });
}

/** Where the newest steps begin that fit into so many characters; the last one always does. */
export function findStartOfNewestSteps(entries: readonly MemoryEntry[], keptCharacters: number): number {
  let begin = entries.length;
  let size = 0;
  for (let index = entries.length - 1; index >= 0; index--) {
    const entry = entries[index];
    size += countCharacters(entry);
    if (size > keptCharacters && begin < entries.length) break;
    // A result stands behind the call that it answers.
    if (entry?.type !== 'result') begin = index;
  }
  return begin;
}

/**
 * A summary in place of all that came before the given entry, but for the project's rules, the plan and the
 * prompts of the turn in progress.
 */
export function replaceWithSummary(
  entries: readonly MemoryEntry[],
  begin: number,
  turnId: string,
  text: string,
): MemoryEntry[] {
  const older = entries.slice(0, begin);
  const turn = older.findIndex((entry) => entry.type === 'heard' && entry.command_id === turnId);
  const prompts = turn < 0 ? [] : older.slice(turn).filter(({ type }) => type === 'heard');
  const newer = entries.slice(begin);
  const rules = newer.some(isRules) ? undefined : older.findLast(isRules);
  const plan = findLastPlan(newer) === undefined ? findLastPlan(older) : undefined;
  return [
    { type: 'summary', command_ids: [...new Set(older.flatMap(getCommandIds))], text, plan },
    ...(rules ? [rules] : []),
    ...prompts,
    ...newer,
  ];
}

const isRules = ({ type }: MemoryEntry): boolean => type === 'rules';

function lineOf({ role, content }: ModelMessage): string[] {
  if (typeof content === 'string') return [`${role}: ${content}`];
  return content.flatMap((part) => {
    switch (part.type) {
      case 'text':
        return `${role}: ${part.text}`;
      case 'tool-call':
        return `called ${part.toolName} ${shortenMiddle(JSON.stringify(part.input), SHOWN_CALL)}`;
      case 'tool-result': {
        const { output } = part;
        const text = 'value' in output ? output.value : '';
        const shown = typeof text === 'string' ? text : JSON.stringify(text);
        return `result of ${part.toolName}: ${shortenMiddle(shown, SHOWN_RESULT)}`;
      }
      default:
        return [];
    }
  });
}

/** The conversation as a text to sum up, in pieces of at most so many characters. */
export function createTranscriptPieces(entries: readonly MemoryEntry[], longestPiece: number): string[] {
  const pieces = [''];
  const told = entries.filter((entry) => !isRules(entry));
  for (const line of createModelMessages(told).flatMap(lineOf)) {
    const text = shortenMiddle(line, longestPiece);
    const last = pieces.at(-1) ?? '';
    if (last && last.length + text.length > longestPiece) pieces.push(text);
    else pieces[pieces.length - 1] = last ? `${last}\n\n${text}` : text;
  }
  return pieces;
}
