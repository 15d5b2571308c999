/** This module reads the fields of a response from another computer, and ignores values of the wrong type. */
import { isRecord } from '../../../../../base/common/is-record';

export type Fields = Readonly<Record<string, unknown>>;

export const asRecord = (value: unknown): Fields | null => (isRecord(value) ? value : null);

export const asText = (value: unknown): string | undefined =>
  typeof value === 'string' ? value : undefined;

export const asNumber = (value: unknown): number | undefined =>
  typeof value === 'number' ? value : undefined;

export const asBoolean = (value: unknown): boolean | undefined =>
  typeof value === 'boolean' ? value : undefined;

export const asList = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

export const asTextList = (value: unknown): string[] =>
  asList(value).filter((entry) => typeof entry === 'string');

/** Reads the entries of a list, and skips those that are invalid. */
export const parseEntries = <Item>(
  value: unknown,
  parseEntry: (entry: Fields) => Item | null,
): Item[] =>
  asList(value).flatMap((entry) => {
    const fields = asRecord(entry);
    const item = fields && parseEntry(fields);
    return item ? [item] : [];
  });

/** Returns the value if it is one of the choices, and the fallback otherwise. */
export const parseChoice = <Choice extends string>(
  value: unknown,
  choices: readonly Choice[],
  fallback: Choice,
): Choice => choices.find((choice) => choice === value) ?? fallback;
