import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { parseDotenv } from '../../../base/common/dotenv';

/** One variable that an app reads. */
export interface DeclaredVariable {
  name: string;
  isRequired: boolean;
  /** What holds where the user gives no value of his own; of a required one, only in a version that went live with it. */
  fallback: string | null;
}

/** Names the folder for what an app saves. */
export const DATA_FOLDER_VARIABLE = 'DATA_DIR';
/** What every app gets from the service itself, whatever its files say. */
export const SERVICE_VARIABLES: readonly string[] = [DATA_FOLDER_VARIABLE, 'HOST', 'NODE_ENV', 'PATH', 'PORT'];

/** What is written where everybody has a value of his own. */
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

/** `NAME=` has to get a value, `NAME=value` has one unless that is a mere placeholder, `# NAME=` can do without. */
export function parseDeclaredVariables(text: string): DeclaredVariable[] {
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

/** What a version says about its environment, in the file that other people are given as an example. */
export const readDeclaredVariables = async (folder: string): Promise<DeclaredVariable[]> =>
  parseDeclaredVariables(await readFile(join(folder, '.env.example'), 'utf8').catch(() => ''));
