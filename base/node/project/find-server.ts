import { join } from 'node:path';
import type { ProjectFiles } from './project-files';

/** A program of a project that answers requests. */
export interface ProjectServer {
  file: string;
  /** A function answers as well, but only a host of its own kind calls it. */
  language: 'node' | 'python' | 'ruby' | 'go' | 'php' | 'function';
}

/** By which the source of a server is known, in one language. */
interface ServerSigns {
  language: ProjectServer['language'];
  program: RegExp;
  usesNetwork: RegExp;
  listens: RegExp;
  /** Addresses of its own, or connections that stay open: many pages have a server that only shows them. */
  answers: RegExp;
}

const anyOf = (...forms: RegExp[]) => new RegExp(forms.map(({ source }) => source).join('|'));

const ALWAYS = /^/;
const IN_JAVASCRIPT = /^(?!.*\.(?:config|test|spec|d)\.)[^.].*\.[cm]?[jt]s$/;
const SIGNS: ServerSigns[] = [
  {
    language: 'node',
    program: IN_JAVASCRIPT,
    usesNetwork:
      /(?:\brequire\(|\bfrom|\bimport)\s*['"](?:node:)?(?:https?|express|fastify|koa|hono|polka|restify|@hapi\/hapi|@hono\/node-server|socket\.io|ws)['"]|\b(?:Bun|Deno)\.serve\(/,
    listens: /\.listen\(|\bserve\(|[sS]erver\(\s*(?:\d|\{[^}]*\bport\b)/,
    answers: anyOf(
      /\.on\(\s*['"]connection['"]/,
      /\.(?:get|post|put|patch|delete|all|route)(?:<[^()]*>)?\(\s*['"`]\/\w[^'"`.]*['"`]/,
      /\.use\(\s*['"`]\/\w[^'"`.]*['"`]\s*,(?!\s*\w+\.static\()/,
      /(?:url|pathname)\s*(?:===?|\.startsWith\()\s*['"`]\/\w[^'"`.]*['"`]/,
      /\bcase\s*['"`]\/\w[^'"`.]*['"`]/,
      /\bpath:\s*['"`]\/\w[^'"`.]*['"`]/,
      // It writes the pages itself.
      /\.ssrLoadModule\(/,
    ),
  },
  {
    language: 'python',
    program: /^(?!test_|.*_test\.)[^.].*\.py$/,
    usesNetwork:
      /^\s*(?:from|import)\s+(?:aiohttp|bottle|dash|django|falcon|fastapi|flask|gradio|http\.server|litestar|quart|sanic|socketserver|starlette|streamlit|tornado|websockets|wsgiref)\b|\b(?:Flask|FastAPI)\(/m,
    listens:
      /\b(?:Flask|FastAPI|Quart|Sanic|Litestar|Starlette)\(|\bserve_forever\(|\bserve\(|\brun(?:_app|_server)?\(|\.(?:listen|launch)\(|\bexecute_from_command_line\b|\bimport streamlit\b/,
    answers: anyOf(
      /@\w+\.(?:route|get|post|put|patch|delete|websocket)\(\s*['"]\/\w/,
      /\bdef do_(?:POST|PUT|PATCH|DELETE)\b/,
      /\bpath\s*(?:==|\.startswith\()\s*['"]\/\w[^'".]*['"]/,
      /\badd_(?:get|post|put|patch|delete|route|url_rule|api_route)\(/,
      /\bwebsockets\.serve\(|\(\s*r?['"]\/\w[^'".]*['"]\s*,\s*(?!None|True|False)[A-Z]\w+/,
      /\bexecute_from_command_line\b/,
    ),
  },
  {
    language: 'ruby',
    program: /^[^.].*\.rb$/,
    usesNetwork: /^\s*require ['"]sinatra\b/m,
    listens: ALWAYS,
    answers: /^\s*(?:get|post|put|patch|delete)[ (]['"]\/\w/m,
  },
  {
    language: 'go',
    program: /^(?!.*_test\.)[^.].*\.go$/,
    usesNetwork: /"(?:net\/http|github\.com\/(?:gin-gonic\/gin|gofiber\/fiber|labstack\/echo)\S*)"/,
    listens: /\bListenAndServe\(|\.(?:Run|Listen|Start)\(/,
    answers:
      /\.(?:Handle(?:Func)?|GET|POST|PUT|DELETE|Get|Post|Put|Delete|Group)\(\s*"(?:[A-Z]+ )?\/\w/,
  },
];

const FUNCTION: ServerSigns = {
  language: 'function',
  program: IN_JAVASCRIPT,
  usesNetwork:
    /\b(?:export default|module\.exports *=) *(?:async *)?(?:function *\w* *)?\( *_?req|\bexport default \{\s*(?:async )?fetch\(|\bexports\.handler *=|\bexport (?:const|(?:async )?function) handler\b/,
  // A page's own script may export a handler, too.
  listens:
    /\bstatusCode\b|\bres(?:ponse)?\s*\.(?:status|json|send|end)\((?!\))|\bResponse(?:\.json)?\(/,
  answers: ALWAYS,
};

/** What programs leave beside those of the author, and what only tries them out. */
const NO_SERVERS = /^(?:node_modules|vendor|venv|tests?|__tests__|__mocks__|e2e|examples?)$|\./;
const MOST_FOLDERS = 4;

/** As which server a file is known, be it one that only shows pages. */
function signsOf(
  path: string,
  text: string,
  known = [...SIGNS, FUNCTION],
): ServerSigns | undefined {
  const name = path.split('/').at(-1) ?? '';
  return known.find(
    ({ program, usesNetwork, listens }) =>
      program.test(name) && usesNetwork.test(text) && listens.test(text),
  );
}

export const isServerSource = (path: string, text: string): boolean =>
  signsOf(path, text) !== undefined;

/** Django's own way in, whatever stands there. */
const DJANGO = 'manage.py';

async function serverAmong(
  files: ProjectFiles,
  folder: string,
  names: readonly string[],
  { known = SIGNS, showsPages = false } = {},
): Promise<ProjectServer | null> {
  for (const name of names) {
    const file = join(folder, name);
    if (name === DJANGO) return { file, language: 'python' };
    if (!SIGNS.some(({ program }) => program.test(name))) continue;
    const text = (await files.read(file)) ?? '';
    const signs = signsOf(name, text, known);
    if (signs && (showsPages || signs.answers.test(text)))
      return { file, language: signs.language };
  }
  return null;
}

/** A program at the top of a project that pages beside it can't do without. */
export const findServer = async (files: ProjectFiles): Promise<ProjectServer | null> =>
  serverAmong(files, '', await files.names(''));

/** The same for a project without pages, which its server has to make. */
export async function findOnlyServer(files: ProjectFiles): Promise<ProjectServer | null> {
  const names = await files.names('');
  const server = await serverAmong(files, '', names, { showsPages: true });
  if (server) return server;
  return names.includes('index.php') ? { file: 'index.php', language: 'php' } : null;
}

/**
 * The one that lies nearest to the top, wherever that is; functions and scripts in PHP only where there is no
 * other.
 */
export async function findAnyServer(
  files: ProjectFiles,
  isBuilt: (path: string) => Promise<boolean> = async () => false,
): Promise<ProjectServer | null> {
  let folders = [''];
  let other: ProjectServer | null = null;
  for (let depth = 0; depth <= MOST_FOLDERS; depth += 1) {
    const inner: string[] = [];
    for (const folder of folders) {
      const names = await files.names(folder);
      const server = await serverAmong(files, folder, names);
      if (server && !(await isBuilt(server.file))) return server;
      if (!other) {
        const script = names.find((name) => name.endsWith('.php'));
        const found: ProjectServer | null =
          (await serverAmong(files, folder, names, { known: [FUNCTION] })) ??
          (script ? { file: join(folder, script), language: 'php' } : null);
        if (found && !(await isBuilt(found.file))) other = found;
      }
      inner.push(
        ...names.filter((name) => !NO_SERVERS.test(name)).map((name) => join(folder, name)),
      );
    }
    folders = inner;
  }
  return other;
}
