import { readdir, readFile, stat } from 'node:fs/promises';
import { basename, dirname, join, normalize, relative } from 'node:path';
import { mapWithConcurrency } from '../../../base/common/map-with-concurrency';
import { couldCommittedFileContainSecrets } from '../../../base/common/sensitive-project-path';
import { hasGitEntry } from '../../../base/node/git';
import { isServerProgram } from '../../../base/node/project/find-server';
import type { ProjectFiles } from '../../../base/node/project/project-files';
import { isOwnAddress, PUBLIC_FOLDER, toComparable } from './own-addresses';
import { readOriginalFiles } from './saved-files';
import { CODE, createUploadRecord } from './uploaded-code';

/** Matches names such as `.git`, `.env` or `prod.env`, but neither `.well-known`, which browsers request, nor `../`. */
export const HIDDEN_PATH = /(?:^|\/)\.(?!\.\/|well-known(?:\/|$))|\.env$/i;
/** Matches databases, code and settings. Visitors may read such a file only if a page refers to it. */
const SERVER_FILE =
  /(?:^|\/)(?:package(?:-lock)?\.json|(?:docker-)?compose[^/]*\.ya?ml)$|\.(?:db|sqlite3?|sql|ini|py|[cm]?ts|go|java|cs|rs|kt)$/i;
const PROGRAM = /\.(?:inc|rb|pl|cgi|pyc)$/i;
/** Matches pages that can contain server code. */
const TEMPLATE = /\.(?:phtml|php\d?|erb|aspx?|jsp)$/i;
const SERVER_CODE = /<[?%][\s\S]*?(?:[?%]>|$)/g;
/** Matches the endings of journals, source maps and copies, and final dots and spaces, which some systems ignore. */
const APPENDED = /(?:-(?:wal|shm|journal)|\.(?:map|bak|old|orig|tmp|gz|br)|[~. ])+$/i;
const PAGE = /\.(?:html?|ejs|hbs|njk|pug|m3u8?)$/i;
/** Matches source code that may run in a server or in a page. */
const SOURCE = /\.(?:[cm]?[jt]sx?|py|go)$/i;
const DATA = /\.(?:json|jsonl|ndjson|csv|tsv|txt|log|dat|toml|ya?ml|ini|cfg|conf)$/i;

/** Matches file names in a page, in a page's script, or on the lines of a playlist. */
const NAMED = /(?:["'`=]|^)([^\s"'`<>]+)/gm;
/** Matches the paths of imported files. Unlike other addresses, imports may leave out a file's extension. */
const IMPORTED = /\b(?:from|import)\s*\(?\s*["']([^\s"']+)/g;
/** Matches the alias for the folder “src” that many projects use in imports. */
const SOURCE_ALIAS = /^[@~]\//;
/** Matches quoted file names in server code, except in HTML attributes such as `src="…"`. */
const LOADED = /(?<!=)["'`]([^\s"'`<>]+)["'`]/g;
const READ_AT_ONCE = 16;
const MODULE_ENDINGS = ['', '.js', '.mjs', '.cjs', '.ts', '.tsx', '.jsx', '/index.js', '/index.ts'];

const getName = (path: string) => toComparable(basename(path));
const isSecret = (path: string) => HIDDEN_PATH.test(path) || couldCommittedFileContainSecrets(path);

/** Lists files, links, and hidden folders, but not what hidden folders contain. */
async function listFiles(root: string, folder = ''): Promise<string[]> {
  const entries = await readdir(join(root, folder), { withFileTypes: true }).catch(() => []);
  const filesOfEntries = entries.map(async (entry) => {
    if (entry.name === 'node_modules') return [];
    const path = folder ? `${folder}/${entry.name}` : entry.name;
    if (entry.isDirectory() && !HIDDEN_PATH.test(entry.name)) return listFiles(root, path);
    return entry.isFIFO() ? [] : [path];
  });
  return (await Promise.all(filesOfEntries)).flat();
}

const findModule = (files: ReadonlySet<string>, path: string) =>
  MODULE_ENDINGS.map((ending) => path + ending).find((file) => files.has(file));

const namesIn = (text: string, form: RegExp) =>
  Array.from(text.matchAll(form), ([, name = '']) => name.replace(/[?#].*/, ''));

/** Decides which files of an app visitors may not read: secrets, and the code and data of servers. */
export function createVisitorAccessRules(
  appFolder: string,
  isBuiltFile: ProjectFiles['has'],
  startScript = '',
  dataFolder = appFolder,
) {
  const started = startScript.split(/[\s;&|'"=]+/).map(normalize);
  const uploads = createUploadRecord(appFolder, dataFolder);

  async function read(path: string): Promise<string> {
    const file = join(appFolder, path);
    const { size } = await stat(file).catch(() => ({ size: 0 }));
    // Apart from pages and scripts, large files may be videos, which can also have the extension `.ts`.
    if (size > 256 * 1024 && !PAGE.test(path) && !/\.[cm]?js$/.test(path)) return '';
    return readFile(file, 'utf8').catch(() => '');
  }

  const isForBrowsers = async (path: string) => PUBLIC_FOLDER.test(path) || isBuiltFile(path);

  const serverParts = (async () => {
    const files = new Set(await listFiles(appFolder));
    for (const path of await uploads.find()) files.delete(path);
    const servers = new Set<string>();
    await mapWithConcurrency(READ_AT_ONCE, [...files], async (path) => {
      const isProgram = started.includes(path) || TEMPLATE.test(path) || PROGRAM.test(path);
      if (!PAGE.test(path) && (isProgram || (await isServerProgram(path, read)))) servers.add(path);
    });
    /** The servers, and the files that they load. */
    const code = new Set(servers);
    const names = new Set<string>();
    // The loop also visits the files that are added while it runs.
    for (const path of code) {
      const text = servers.has(path) || SOURCE.test(path) ? await read(path) : '';
      const serverCode = TEMPLATE.test(path) ? (text.match(SERVER_CODE) ?? []).join('\n') : text;
      names.add(getName(path));
      for (const name of namesIn(serverCode, LOADED)) {
        if (DATA.test(name)) names.add(getName(name));
        else if (!name.startsWith('.')) continue;
        const file = findModule(files, join(dirname(path), name)) ?? findModule(files, join(name));
        if (file) code.add(file);
      }
    }
    const firstPages = [...files].filter((path) => basename(path) === 'index.html');
    const servedFolders = [...started, ...[...servers, ...firstPages].map(dirname)];
    return { files, servers, code, names, servedFolders };
  })();

  async function findMentionedFiles(): Promise<ReadonlySet<string>> {
    const { files, servers } = await serverParts;
    const mayContainSavedFiles = startScript && hasGitEntry(appFolder);
    const original = mayContainSavedFiles ? await readOriginalFiles(appFolder) : null;
    const mentioned = new Set<string>();
    const follow = async (path: string, page: string): Promise<void> => {
      const text = await read(path);
      // Ignores texts that the app has saved, because visitors may have written them to open the mentioned files.
      if (await original?.isWrittenByApp(path)) return;
      const imported = new Set(namesIn(text, IMPORTED));
      const fileNames = namesIn(text, NAMED).filter((name) => name.includes('.'));
      for (const written of new Set([...fileNames, ...imported])) {
        const name = written.replace(SOURCE_ALIAS, '/src/');
        for (const folder of new Set([name.startsWith('/') ? '' : dirname(path), page])) {
          const target = join(folder, name).replace(/^\//, '');
          const file = (imported.has(written) && findModule(files, target)) || target;
          if (mentioned.has(file) || (servers.has(file) && !(await isForBrowsers(file)))) continue;
          mentioned.add(file);
          if (SOURCE.test(file) || DATA.test(file)) await follow(file, page);
        }
      }
    };
    const pages = [...files].filter((path) => PAGE.test(path));
    await mapWithConcurrency(READ_AT_ONCE, pages, (path) => follow(path, dirname(path)));
    return mentioned;
  }
  let mentionedFiles: ReturnType<typeof findMentionedFiles> | undefined;

  async function isPrivate(fullPath: string): Promise<boolean> {
    const path = fullPath.replace(APPENDED, '');
    if (isSecret(path) || PROGRAM.test(path)) return true;
    const { code, names } = await serverParts;
    if (TEMPLATE.test(path)) return /<[?%]|^$/.test(await read(path));
    const isData = DATA.test(path) && names.has(getName(path)) && !(await isForBrowsers(path));
    if (!isData && !code.has(path) && !SERVER_FILE.test(path)) return false;
    // If git fails, no file counts as mentioned.
    mentionedFiles ??= findMentionedFiles().catch(() => new Set());
    const mentioned = await mentionedFiles;
    return !mentioned.has(path) && !mentioned.has(fullPath);
  }

  /** Finds the files that the app may send at an address. Returns null if none of them can be private. */
  async function findFiles(address: string) {
    const { code, names, servedFolders } = await serverParts;
    const parts = [address, ...address.split('/')].map((part) => part.replace(APPENDED, ''));
    const hasPrivateName = parts.some((part) => SERVER_FILE.test(part) || isSecret(part));
    if (!hasPrivateName && ![...names].some((name) => address.includes(name))) return null;
    // Doesn't cache the list of files, because apps can create files with secrets or data at any time.
    const folders = [...new Set(['', relative(appFolder, dataFolder)])];
    const lists = await Promise.all(folders.map((folder) => listFiles(appFolder, folder)));
    const paths = lists.flat().filter((path) => address.includes(`/${getName(path)}`));
    const found = paths.map(async (path) => {
      const hasOwnAddress = isOwnAddress(address, path, servedFolders);
      // Data and unused code are private only at their own addresses. Uploaded code is public.
      const isShared = !hasOwnAddress && (DATA.test(path) || (CODE.test(path) && !code.has(path)));
      const isWithheld = await isPrivate(path);
      if (isWithheld && !isSecret(path) && (isShared || (await uploads.has(path)))) return [];
      const isClosed = HIDDEN_PATH.test(path) || (hasOwnAddress && /\.[cm]?[jt]sx?$/.test(path));
      return { path: join(appFolder, path), name: getName(path), isPrivate: isWithheld, isClosed };
    });
    return (await Promise.all(found)).flat();
  }

  return { isPrivate, findFiles, recordUploads: uploads.add };
}

export type VisitorAccessRules = ReturnType<typeof createVisitorAccessRules>;
