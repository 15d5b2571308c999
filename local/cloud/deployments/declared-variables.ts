import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { parseDotenv } from '../../../base/common/dotenv';

/** An environment variable that an app declares in `.env.example`. */
export interface DeclaredVariable {
  name: string;
  isRequired: boolean;
  /**
   * The default value. For a required variable, it is only a placeholder that the user must replace before a new
   * version can go live.
   */
  fallback: string | null;
}

/** The environment variable with the path of the folder in which an app stores data. */
export const DATA_FOLDER_VARIABLE = 'DATA_DIR';
/** Variables that the service sets for every app, whatever the app's files declare. */
export const SERVICE_VARIABLES: readonly string[] = [
  DATA_FOLDER_VARIABLE,
  'HOST',
  'NODE_ENV',
  'PATH',
  'PORT',
];

/** Matches placeholders that users have to replace with their own value, such as “your-api-key”. */
const PLACEHOLDER = new RegExp(
  [
    /^<[^<>]+>$|:\/\/\S*<[\w-]+>/,
    /x{3,}(?![a-z\d])|(?:^|[-_/])(?:\.{3}|…)$/,
    /(?<![a-z\d])(?:your[-_]|replace[-_]|change[-_]?me(?![a-z]))|[-_]here$/,
    /^your (?:[\w-]+ )*(?:key|token|secret|password|id|ur[il])(?: (?:goes )?here)?$/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'i',
);

const OPTIONAL = /^#\s*([A-Za-z_]\w*)=/gm;

/**
 * Parses `.env.example`: `NAME=` needs a value, `NAME=value` has a default unless it is a placeholder, and `# NAME=` is
 * optional.
 */
export function parseEnvExample(text: string): DeclaredVariable[] {
  const declared = new Map<string, DeclaredVariable>();
  for (const [name, value] of parseDotenv(text)) {
    const isRequired = value === '' || PLACEHOLDER.test(value);
    declared.set(name, { name, isRequired, fallback: value || null });
  }
  for (const [, name = ''] of text.matchAll(OPTIONAL)) {
    if (!declared.has(name)) declared.set(name, { name, isRequired: false, fallback: null });
  }
  return [...declared.values()].filter(({ name }) => !SERVICE_VARIABLES.includes(name));
}

/** Reads the environment variables that a version of an app declares in `.env.example`. */
export const readVariablesFromEnvExample = async (folder: string): Promise<DeclaredVariable[]> =>
  parseEnvExample(await readFile(join(folder, '.env.example'), 'utf8').catch(() => ''));
