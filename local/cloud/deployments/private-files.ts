import { readdir, readFile, stat } from 'node:fs/promises';
import { basename, dirname, join, normalize } from 'node:path';
import { mapWithConcurrency } from '../../../base/common/map-with-concurrency';
import { couldCommittedFileContainSecrets } from '../../../base/common/sensitive-project-path';
import { isServerProgram } from '../../../base/node/project/find-server';
import type { ProjectFiles } from '../../../base/node/project/project-files';

/** Matches names that begin with a dot, such as `.git` or `.env`, except `.well-known`, which browsers request. */
export const HIDDEN_PATH = /(?:^|\/)\.(?!well-known(?:\/|$))/;
/** Matches databases, code and settings. Visitors may read such a file only if a page refers to it. */
const SERVER_FILE =
  /(?:^|\/)(?:package(?:-lock)?\.json|(?:docker-)?compose[^/]*\.ya?ml)$|\.(?:db|sqlite3?|sql|ini|py|[cm]?ts|go|java|cs|rs|kt)$/i;
const PROGRAM = /\.(?:inc|rb|pl|cgi|pyc)$/i;
/** Matches pages that can contain server code. */
const TEMPLATE = /\.(?:phtml|php\d?|erb|aspx?|jsp)$/i;
const SERVER_CODE = /<[?%][\s\S]*?(?:[?%]>|$)/g;
/** Matches the endings that programs append to a file's name for its journal, source map, or copy. */
const APPENDED = /(?:-(?:wal|shm|journal)|\.(?:map|bak|old|orig|tmp|gz|br)|~)+$/i;
const PAGE = /\.(?:html?|ejs|hbs|njk|pug|m3u8?)$/i;
/** Matches source code that may run in a server or in a page. */
const SOURCE = /\.(?:[cm]?[jt]sx?|py|go)$/i;
const DATA = /\.(?:json|jsonl|ndjson|csv|tsv|txt|log|dat|toml|ya?ml|ini|cfg|conf)$/i;
const PUBLIC_FOLDER = /(?:^|\/)(?:public|static)\//;

/** Matches file names in a page, in a page's script, or on the lines of a playlist. */
const NAMED = /(?:["'`=]|^)([^\s"'`<>]+)/gm;
/** Matches the paths of imported files. Unlike other addresses, imports may leave out a file's extension. */
const IMPORTED = /\b(?:from|import)\s*\(?\s*["']([^\s"']+)/g;
/** Matches the alias for the folder “src” that many projects use in imports. */
const SOURCE_ALIAS = /^[@~]\//;
/** Matches quoted file names in server code, except in HTML attributes such as `src="…"`. */
const LOADED = /(?<!=)["'`]([^\s"'`<>]+)["'`]/g;
/** The maximum size of searched files, in bytes. Larger ones may be videos, which can also have the extension `.ts`. */
const LONGEST_SOURCE = 256 * 1024;
const READ_AT_ONCE = 16;
const MODULE_ENDINGS = ['', '.js', '.mjs', '.cjs', '.ts', '.tsx', '.jsx', '/index.js', '/index.ts'];

/** Returns a file's name in lower case and normalized, because some file systems ignore these differences. */
export const getComparableFileName = (path: string) =>
  basename(path).normalize('NFKC').toLowerCase();

/** Returns whether a file's name suggests that it contains a secret, or a server's code, settings or database. */
export function isPrivateFileName(fileName: string): boolean {
  const path = fileName.replace(APPENDED, '');
  return HIDDEN_PATH.test(path) || SERVER_FILE.test(path) || couldCommittedFileContainSecrets(path);
}

/** Lists files, links, and hidden folders, but not what hidden folders contain. */
export async function listFiles(root: string, folder = ''): Promise<string[]> {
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

/** Decides which files of a folder visitors may not read: secrets, and the code and data of servers. */
export function createVisitorAccessRules(
  appFolder: string,
  isBuiltFile: ProjectFiles['has'],
  startScript = '',
) {
  const started = startScript.split(/[\s;&|'"]+/).map(normalize);

  async function read(path: string): Promise<string> {
    const file = join(appFolder, path);
    const { size } = await stat(file).catch(() => ({ size: 0 }));
    if (size > LONGEST_SOURCE && !PAGE.test(path)) return '';
    return readFile(file, 'utf8').catch(() => '');
  }

  const serverParts = (async () => {
    const files = new Set(await listFiles(appFolder));
    const servers = new Set<string>();
    const loaded = new Set<string>();
    const dataNames = new Set<string>();
    const follow = async (path: string, text: string): Promise<void> => {
      for (const name of namesIn(text, LOADED)) {
        if (DATA.test(name)) dataNames.add(getComparableFileName(name));
        else if (!name.startsWith('.')) continue;
        const file = findModule(files, join(dirname(path), name)) ?? findModule(files, join(name));
        if (!file || loaded.has(file)) continue;
        loaded.add(file);
        if (SOURCE.test(file)) await follow(file, await read(file));
      }
    };
    await mapWithConcurrency(READ_AT_ONCE, [...files], async (path) => {
      const isTemplate = TEMPLATE.test(path);
      const isStarted = started.includes(path) && !PAGE.test(path);
      const isProgram = isTemplate || isStarted || PROGRAM.test(path);
      if (!isProgram && !SOURCE.test(path)) return;
      const text = await read(path);
      if (!isProgram && !isServerProgram(path, text)) return;
      servers.add(path);
      await follow(path, isTemplate ? (text.match(SERVER_CODE) ?? []).join('\n') : text);
    });
    const names = [...servers, ...loaded, ...dataNames].map(getComparableFileName);
    return { files, servers, loaded, dataNames, names };
  })();

  async function findMentionedFiles(): Promise<ReadonlySet<string>> {
    const { files, servers } = await serverParts;
    const mentioned = new Set<string>();
    const follow = async (path: string, page: string): Promise<void> => {
      const text = await read(path);
      const imported = namesIn(text, IMPORTED);
      for (const written of namesIn(text, NAMED)) {
        const name = written.replace(SOURCE_ALIAS, '/src/');
        for (const folder of new Set([name.startsWith('/') ? '' : dirname(path), page])) {
          const target = join(folder, name).replace(/^\//, '');
          const file = (imported.includes(written) && findModule(files, target)) || target;
          if (mentioned.has(file)) continue;
          mentioned.add(file);
          const isServerCode = servers.has(file) && !(await isBuiltFile(file));
          if (!isServerCode && (SOURCE.test(file) || DATA.test(file))) await follow(file, page);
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
    if (HIDDEN_PATH.test(path) || PROGRAM.test(path) || couldCommittedFileContainSecrets(path))
      return true;
    if (TEMPLATE.test(path)) return /<[?%]|^$/.test(await read(path));
    const { servers, loaded, dataNames } = await serverParts;
    const isForBrowsers = PUBLIC_FOLDER.test(path) || (await isBuiltFile(path));
    if (servers.has(path) && !isForBrowsers) return true;
    const isUsed = servers.has(path) || loaded.has(path) || SERVER_FILE.test(path);
    if (!isUsed && (isForBrowsers || !dataNames.has(getComparableFileName(path)))) return false;
    mentionedFiles ??= findMentionedFiles();
    const mentioned = await mentionedFiles;
    return !mentioned.has(path) && !mentioned.has(fullPath);
  }

  return { root: appFolder, isPrivate, serverParts };
}

export type VisitorAccessRules = ReturnType<typeof createVisitorAccessRules>;
