/** Reads the fields of an answer that another computer made: each counts only with its right type. */
import { isRecord } from '../../../../../base/common/is-record';

export type Fields = Readonly<Record<string, unknown>>;

export const asFields = (value: unknown): Fields | null => (isRecord(value) ? value : null);

export const asText = (value: unknown): string | undefined =>
  typeof value === 'string' ? value : undefined;

export const asNumber = (value: unknown): number | undefined =>
  typeof value === 'number' ? value : undefined;

export const asBoolean = (value: unknown): boolean | undefined =>
  typeof value === 'boolean' ? value : undefined;

export const asList = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

export const asTexts = (value: unknown): string[] =>
  asList(value).filter((entry) => typeof entry === 'string');

/** The entries that could be read; the others are skipped. */
export const readList = <Item>(value: unknown, read: (entry: Fields) => Item | null): Item[] =>
  asList(value).flatMap((entry) => {
    const fields = asFields(entry);
    const item = fields && read(fields);
    return item ? [item] : [];
  });

/** The value when it is one of those that are known, else the fallback. */
export const oneOf = <Known extends string>(
  value: unknown,
  known: readonly Known[],
  fallback: Known,
): Known => known.find((entry) => entry === value) ?? fallback;
