import { readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { classifyFileRead } from '../../../base/common/collaborator-permissions';
import { ForcedSingleFlight } from '../../../base/common/single-flight';
import { getCheckoutRoot, hasGitEntry, runGit } from '../../../base/node/git';
import { MAX_SECRET_BYTES, Redaction } from '../../../base/node/redaction';
import { SecretFileFinder } from '../tools/secret-file-finder';
import { parseSecretValues } from '../tools/secret-values';
import { decodeTextFile } from '../tools/text-encoding';
import type { WorkingFolder } from './working-folder';

/** The minimum length of a secret. Shorter values are words such as "true", or numbers such as ports. */
const SHORTEST = 8;
const LARGEST_FILE = 256 * 1024;
/**
 * The maximum number of values to search for in the project's files, because each search takes time. If there are more,
 * the shortest are searched for, because long ones, such as the lines of a key, rarely occur in other files.
 */
const MOST_SEARCHED = 200;
const SEARCH_MS = 10_000;

/** Shared by all turns, so that folders that haven't changed aren't searched again. */
const secretFileFinder = new SecretFileFinder();

const isSecret = (value: string) =>
  value.length >= SHORTEST && Buffer.byteLength(value) <= MAX_SECRET_BYTES;

async function readSecretValues(path: string): Promise<string[]> {
  // The file may have been deleted, or its path may now be a folder.
  const stats = await stat(path).catch(() => null);
  if (!stats?.isFile() || stats.size === 0 || stats.size > LARGEST_FILE) return [];
  const bytes = await readFile(path).catch(() => null);
  const stored = bytes && decodeTextFile(bytes);
  return stored ? parseSecretValues(basename(path), stored.text).filter(isSecret) : [];
}

/** Finds values from secret files such as `.env` that also occur in the project's other files. They aren't secret. */
async function findPublicValues(values: readonly string[], folder: string): Promise<string[]> {
  const isInRepository = hasGitEntry(getCheckoutRoot(folder));
  const fileOptions = isInRepository
    ? ['--untracked', '--no-recurse-submodules']
    : ['--no-index', '--exclude-standard'];
  const outputOptions = ['--no-color', '--no-line-number', '--no-column', '--only-matching', '-z'];
  // Passes possible secrets through standard input, because other users of this computer can see a command's arguments.
  const patternOptions = ['--fixed-strings', '-f', '-'];
  const command = ['grep', ...fileOptions, ...outputOptions, '-I', ...patternOptions];
  // Searches the project for only a limited number of the secret values, because each search takes time. Chooses the
  // shortest values, because they are the most likely to occur in files that aren't secret.
  const shortestValues = values.toSorted((a, b) => a.length - b.length).slice(0, MOST_SEARCHED);
  const options = {
    input: shortestValues.join('\n'),
    preserveOutput: true,
    timeoutMs: SEARCH_MS,
  };
  // Ignores errors, because git also fails if there are no matches.
  const output = await runGit(command, folder, options).catch(() => '');

  const publicTexts = new Set<string>();
  for (const line of output.split('\n')) {
    const [path = '', text = ''] = line.split('\0');
    if (classifyFileRead(path) === 'read') publicTexts.add(text);
  }
  const allText = [...publicTexts].join('\n');
  // If one value contains another, such as "password123" and "password", git reports only the longer one. So this
  // checks for each value whether the reported text contains it.
  return values.filter((value) => allText.includes(value));
}

/**
 * The values that the project's secret files have contained since a turn began. They are removed from everything that
 * the turn's steps output, because all members of the chat can read it.
 */
export class KnownSecrets {
  readonly #known = new Set<string>();
  readonly #secrets = new Set<string>();
  #redaction = new Redaction([]);
  readonly #reading = new ForcedSingleFlight<void>();

  constructor(private readonly workingFolder: Pick<WorkingFolder, 'folder' | 'project'> | null) {}

  /**
   * Reads the secret files. If they are already being read, reads them once more afterwards, so that recent changes
   * aren't missed.
   */
  read = (): Promise<void> => this.#reading.run(true, () => this.#read());

  async ready(): Promise<void> {
    await this.#reading.current();
  }

  hide = (text: string): string =>
    this.#redaction.redact(text.split('\n'), Number.POSITIVE_INFINITY).join('\n');

  async #read(): Promise<void> {
    if (!this.workingFolder) return;
    const { folder, project } = this.workingFolder;
    const folders = [...new Set([folder, project])];
    const files = await Promise.all(folders.map((path) => secretFileFinder.find(path)));
    const values = (await Promise.all(files.flat().map(readSecretValues))).flat();
    const newValues = [...new Set(values)].filter((value) => !this.#known.has(value));
    if (newValues.length === 0) return;
    const isPublic = new Set(await findPublicValues(newValues, folder));
    for (const value of newValues) {
      this.#known.add(value);
      if (!isPublic.has(value)) this.#secrets.add(value);
    }
    this.#redaction = new Redaction([...this.#secrets]);
  }
}
