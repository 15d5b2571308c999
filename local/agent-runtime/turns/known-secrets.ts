import { readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { classifyFileRead } from '../../../base/common/collaborator-permissions';
import { ForcedSingleFlight } from '../../../base/common/single-flight';
import { hasGitEntry, runGit, getCheckoutRoot } from '../../../base/node/git';
import { MAX_SECRET_BYTES, Redaction } from '../../../base/node/redaction';
import { SecretFileFinder } from '../tools/secret-file-finder';
import { decodeStoredText } from '../tools/text-encoding';
import { parseSecretValues } from '../tools/secret-values';
import type { WorkingFolder } from './working-folder';

/** Shorter ones are words such as "true" and numbers such as those of ports. */
const SHORTEST = 8;
const LARGEST_FILE = 256 * 1024;
/** A search takes its time for each. What is long and many, such as the lines of a key, stands nowhere else. */
const MOST_SEARCHED = 200;
const SEARCH_MS = 10_000;

/** One for all turns: the next one finds most folders as they were. */
const filesOfSecrets = new SecretFileFinder();

const isSecret = (value: string) =>
  value.length >= SHORTEST && Buffer.byteLength(value) <= MAX_SECRET_BYTES;

async function valuesIn(path: string): Promise<string[]> {
  // It may be gone by now, or be no file.
  const size = await stat(path).then(
    (found) => (found.isFile() ? found.size : 0),
    () => 0,
  );
  if (size === 0 || size > LARGEST_FILE) return [];
  const stored = decodeStoredText(await readFile(path).catch(() => Buffer.of()));
  return stored ? parseSecretValues(basename(path), stored.text).filter(isSecret) : [];
}

/** Those that stand in files, too, which all members can read. */
async function findPublic(values: readonly string[], folder: string): Promise<string[]> {
  const where = hasGitEntry(getCheckoutRoot(folder))
    ? ['--untracked', '--no-recurse-submodules']
    : ['--no-index', '--exclude-standard'];
  const form = ['--no-color', '--no-line-number', '--no-column', '--only-matching', '-I', '-z'];
  // Other users of this computer can read what stands in a command.
  const search = ['grep', ...where, ...form, '--fixed-strings', '-f', '-'];
  const searched = values.toSorted((one, other) => one.length - other.length);
  const input = searched.slice(0, MOST_SEARCHED).join('\n');
  const options = { input, preserveOutput: true, timeoutMs: SEARCH_MS };
  // Git fails where it finds nothing.
  const found = await runGit(search, folder, options).catch(() => '');
  const texts = found.split('\n').flatMap((line) => {
    const [path = '', text = ''] = line.split('\0');
    return text && classifyFileRead(path) === 'read' ? [text] : [];
  });
  const all = [...new Set(texts)].join('\n');
  return values.filter((value) => all.includes(value));
}

/** What the project's files of secrets have held since a turn began: all members read what its steps print. */
export class KnownSecrets {
  /** With those that are none. */
  readonly #known = new Set<string>();
  readonly #secrets = new Set<string>();
  #redaction = new Redaction([]);
  readonly #reading = new ForcedSingleFlight<void>();

  constructor(private readonly place: Pick<WorkingFolder, 'folder' | 'project'> | null) {}

  /** Anew also where somebody reads already, who may have missed what was written since. */
  read = (): Promise<void> => this.#reading.run(true, () => this.#read());

  /** Ends with the reading under way. */
  async ready(): Promise<void> {
    await this.#reading.current();
  }

  hide = (text: string): string =>
    this.#redaction.redact(text.split('\n'), Number.POSITIVE_INFINITY).join('\n');

  async #read(): Promise<void> {
    if (!this.place) return;
    const { folder, project } = this.place;
    const folders = [...new Set([folder, project])];
    const files = await Promise.all(folders.map((path) => filesOfSecrets.find(path)));
    const values = (await Promise.all(files.flat().map(valuesIn))).flat();
    const fresh = [...new Set(values)].filter((value) => !this.#known.has(value));
    if (fresh.length === 0) return;
    const isPublic = new Set(await findPublic(fresh, folder));
    for (const value of fresh) {
      this.#known.add(value);
      if (!isPublic.has(value)) this.#secrets.add(value);
    }
    this.#redaction = new Redaction([...this.#secrets]);
  }
}
