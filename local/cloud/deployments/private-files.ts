import { readdir, readFile, realpath, stat } from 'node:fs/promises';
import { dirname, join, relative, sep } from 'node:path';
import { isSensitiveOnceCommitted } from '../../../base/common/sensitive-project-path';
import { isServerSource } from '../../../base/node/project/find-server';

/** Names with a dot in front are the project's own affair, such as its history. */
export const HIDDEN = /(?:^|\/)\.(?!well-known(?:\/|$))/;
/** Browsers can't run it: they would only show what it says. */
const RUN_BY_SERVERS = /\.(?:phtml|php\d?|inc|rb|erb|pl|cgi|aspx?|jsp)$/i;
/** Mostly a server's, and sometimes a page's, which names it then. */
const LOADED_BY_NAME =
  /(?:^|\/)(?:package(?:-lock)?\.json|(?:docker-)?compose[^/]*\.ya?ml)$|\.(?:py|[cm]?ts|sql|db|sqlite3?|ini|go|java|cs|rs|kt)$/i;
/** The rest of such a file is a page. */
const RUN_WITHIN = /<[?%][\s\S]*?(?:[?%]>|$)/g;
const SCRIPT = /\.[cm]?[jt]sx?$/i;
const PAGE = /\.(?:html?|ejs|hbs|njk|pug|m3u8?)$/i;
const PLAYLIST = /\.m3u8?$/i;
/** Besides scripts, what names further files. */
const SETTINGS = /\.(?:json|toml|ya?ml|ini|cfg|conf)$/i;
/** Of languages that some pages have, too. */
const SOURCE = /\.(?:[cm]?[jt]sx?|py|go)$/i;

/** In a page or a script. */
const NAMED = /["'`=]([^\s"'`<>]+)/g;
const LISTED = /^([^#\s]\S*)/gm;
/** By a server. What it writes into a page stands behind "src=" or "href=". */
const LOADED =
  /(?<!=)["'`](\.{1,2}\/[^\s"'`<>]+|[^\s"'`<>]+\.(?:json|toml|ya?ml|ini|cfg|conf))["'`]/g;
/** Nobody writes a longer program; films can have the same ending. */
const LONGEST_SOURCE = 256 * 1024;
const ENDINGS = ['', '.js', '.mjs', '.cjs', '.ts', '/index.js', '/index.ts'];

interface ServerParts {
  /** Programs that answer requests. */
  servers: ReadonlySet<string>;
  /** What these load, or write later. */
  loaded: ReadonlySet<string>;
}

async function listFiles(root: string, folder = ''): Promise<string[]> {
  const entries = await readdir(join(root, folder), { withFileTypes: true }).catch(() => []);
  const found = entries.map(async (entry) => {
    if (entry.name === 'node_modules' || HIDDEN.test(entry.name)) return [];
    const path = folder ? `${folder}/${entry.name}` : entry.name;
    if (entry.isDirectory()) return listFiles(root, path);
    return entry.isFile() ? [path] : [];
  });
  return (await Promise.all(found)).flat();
}

const namesIn = (text: string, form: RegExp) =>
  Array.from(text.matchAll(form), ([, name = '']) => name.replace(/[?#].*/, ''));

/**
 * Which files of a folder no visitor may read: what holds secrets, and the source of servers. `isBuilt` says
 * whether a build has written one, which is for browsers where a page names it.
 */
export function createPrivateFiles(root: string, isBuilt: (path: string) => Promise<boolean>) {
  async function read(path: string): Promise<string> {
    const file = join(root, path);
    const { size } = await stat(file).catch(() => ({ size: Number.POSITIVE_INFINITY }));
    if (size > LONGEST_SOURCE && !PAGE.test(path)) return '';
    return readFile(file, 'utf8').catch(() => '');
  }
  /** Looked up once somebody asks for a file that may be private. */
  const once = <Value>(find: () => Promise<Value>) => {
    let value: Promise<Value> | undefined;
    return () => {
      value ??= find();
      return value;
    };
  };
  const allFiles = once(async () => new Set(await listFiles(root)));

  const serverParts = once(async (): Promise<ServerParts> => {
    const files = await allFiles();
    const servers = new Set<string>();
    const loaded = new Set<string>();
    const follow = async (path: string, text: string): Promise<void> => {
      for (const name of namesIn(text, LOADED)) {
        const places = [join(dirname(path), name), join(name)];
        const found = places.flatMap((place) => ENDINGS.map((ending) => place + ending));
        const file = found.find((one) => files.has(one));
        if (!file) for (const place of places) loaded.add(place);
        if (!file || loaded.has(file)) continue;
        loaded.add(file);
        if (SCRIPT.test(file)) await follow(file, await read(file));
      }
    };
    for (const path of files) {
      const isServers = RUN_BY_SERVERS.test(path);
      if (!isServers && !SOURCE.test(path)) continue;
      const text = await read(path);
      if (!isServers && !isServerSource(path, text)) continue;
      servers.add(path);
      await follow(path, isServers ? (text.match(RUN_WITHIN) ?? []).join('\n') : text);
    }
    return { servers, loaded };
  });

  const namedByPages = once(async (): Promise<ReadonlySet<string>> => {
    const [files, { servers }] = await Promise.all([allFiles(), serverParts()]);
    const named = new Set<string>();
    const follow = async (path: string, page: string): Promise<void> => {
      for (const name of namesIn(await read(path), PLAYLIST.test(path) ? LISTED : NAMED)) {
        // Scripts import from beside themselves, and load from beside their page.
        for (const folder of new Set([dirname(path), page])) {
          const file = name.startsWith('/') ? name.slice(1) : join(folder, name);
          if (named.has(file)) continue;
          named.add(file);
          if (!files.has(file)) continue;
          const isOthers = PAGE.test(file) || (servers.has(file) && !(await isBuilt(file)));
          if (!isOthers && (SCRIPT.test(file) || SETTINGS.test(file))) await follow(file, page);
        }
      }
    };
    for (const path of files) if (PAGE.test(path)) await follow(path, dirname(path));
    return named;
  });

  /** By a file's own path in the folder, and not by a link to it. */
  async function isPrivate(place: string): Promise<boolean> {
    const path = place.replaceAll(sep, '/');
    if (RUN_BY_SERVERS.test(path) || isSensitiveOnceCommitted(path)) return true;
    let isLoadedByName = LOADED_BY_NAME.test(path);
    if (SOURCE.test(path) || SETTINGS.test(path)) {
      const { servers, loaded } = await serverParts();
      if (servers.has(path) && !(await isBuilt(path))) return true;
      isLoadedByName ||= servers.has(path) || loaded.has(path);
    }
    return isLoadedByName && !(await namedByPages()).has(path);
  }

  return {
    isPrivate,

    /** What a program must not answer with, though it may show whatever lies beside it; null for most requests. */
    async withheldAt(path: string): Promise<Buffer | null> {
      const file = await realpath(join(root, path)).catch(() => null);
      const top = file && (await realpath(root));
      if (!file?.startsWith(top + sep)) return null;
      const isWithheld = HIDDEN.test(path) || (await isPrivate(relative(top ?? '', file)));
      return isWithheld ? readFile(file).catch(() => null) : null;
    },
  };
}

export type PrivateFiles = ReturnType<typeof createPrivateFiles>;
