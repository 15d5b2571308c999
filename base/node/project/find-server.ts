import { basename, join } from 'node:path';
import type { ProjectFiles } from './project-files';

export interface ProjectServer {
  file: string;
  /**
   * The programming language of the server. "function" means a serverless function, which only special hosts can run.
   */
  language: 'node' | 'python' | 'ruby' | 'go' | 'php' | 'function';
}

/** The patterns that identify a server in the source code of one language. */
interface ServerSigns {
  language: ProjectServer['language'];
  program: RegExp;
  usesNetwork: RegExp;
  listens: RegExp;
  /**
   * Matches the source code of servers that do more than deliver static files, for example because they define routes.
   */
  answers: RegExp;
}

const combinePatterns = (...forms: RegExp[]) =>
  new RegExp(forms.map(({ source }) => source).join('|'));

const ANY_TEXT = /^/;
const JAVASCRIPT_FILE = /^(?!.*\.(?:config|test|spec|d)\.)[^.].*\.[cm]?[jt]s$/;
const SIGNS: ServerSigns[] = [
  {
    language: 'node',
    program: JAVASCRIPT_FILE,
    usesNetwork:
      /(?:\brequire\(|\bfrom|\bimport)\s*['"](?:node:)?(?:https?|express|fastify|koa|hono|polka|restify|@hapi\/hapi|@hono\/node-server|socket\.io|ws)['"]|\b(?:Bun|Deno)\.serve\(/,
    listens: /\.listen\(|\bserve\(|[sS]erver\(\s*(?:\d|\{[^}]*\bport\b)/,
    answers: combinePatterns(
      /\.on\(\s*['"]connection['"]/,
      /\.(?:get|post|put|patch|delete|all|route)(?:<[^()]*>)?\(\s*['"`]\/\w[^'"`.]*['"`]/,
      /\.use\(\s*['"`]\/\w[^'"`.]*['"`]\s*,(?!\s*\w+\.static\()/,
      /(?:url|pathname)\s*(?:===?|\.startsWith\()\s*['"`]\/\w[^'"`.]*['"`]/,
      /\bcase\s*['"`]\/\w[^'"`.]*['"`]/,
      /\bpath:\s*['"`]\/\w[^'"`.]*['"`]/,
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
    answers: combinePatterns(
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
    listens: ANY_TEXT,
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
  program: JAVASCRIPT_FILE,
  usesNetwork:
    /\b(?:export default|module\.exports *=) *(?:async *)?(?:function *\w* *)?\( *_?req|\bexport default \{\s*(?:async )?fetch\(|\bexports\.handler *=|\bexport (?:const|(?:async )?function) handler\b/,
  listens:
    /\bstatusCode\b|\bres(?:ponse)?\s*\.(?:status|json|send|end)\((?!\))|\bResponse(?:\.json)?\(/,
  answers: ANY_TEXT,
};

/**
 * Matches the names of folders that aren't searched: installed packages, tests and examples. Also matches names that
 * contain a dot, because they usually belong to files.
 */
const IGNORED_FOLDERS =
  /^(?:node_modules|vendor|venv|tests?|__tests__|__mocks__|e2e|examples?)$|\./;
const MAX_DEPTH = 4;

function findServerSigns(
  path: string,
  text: string,
  knownSigns = [...SIGNS, FUNCTION],
): ServerSigns | undefined {
  const name = path.split('/').at(-1) ?? '';
  return knownSigns.find(
    ({ program, usesNetwork, listens }) =>
      program.test(name) && usesNetwork.test(text) && listens.test(text),
  );
}

/** Returns whether a file is a server. Reads it only if its name is one that a server can have. */
export async function isServerProgram(
  filePath: string,
  readFile: (path: string) => Promise<string>,
): Promise<boolean> {
  const canBeServer = SIGNS.some(({ program }) => program.test(basename(filePath)));
  return canBeServer && findServerSigns(filePath, await readFile(filePath)) !== undefined;
}

/** The name of the file that starts a Django server. Its content isn't examined. */
const DJANGO = 'manage.py';

/**
 * Finds a server among the files of a folder. Ignores servers that only deliver static files, unless
 * `acceptsPageServers` is set.
 */
async function findServerInFolder(
  files: ProjectFiles,
  folder: string,
  names: readonly string[],
  { serverSigns = SIGNS, acceptsPageServers = false } = {},
): Promise<ProjectServer | null> {
  for (const name of names) {
    const file = join(folder, name);
    if (name === DJANGO) return { file, language: 'python' };
    const isSourceFile = SIGNS.some(({ program }) => program.test(name));
    if (!isSourceFile) continue;
    const text = (await files.read(file)) ?? '';
    const signs = findServerSigns(name, text, serverSigns);
    if (!signs) continue;
    const doesMoreThanServePages = signs.answers.test(text);
    if (acceptsPageServers || doesMoreThanServePages) return { file, language: signs.language };
  }
  return null;
}

/**
 * Finds a server program in the project's top folder that does more than serve static files. The project's pages may
 * not work without it.
 */
export const findApplicationServer = async (files: ProjectFiles): Promise<ProjectServer | null> =>
  findServerInFolder(files, '', await files.names(''));

/**
 * Finds a server in the top folder of a project without static pages. Accepts any kind of server, because only a server
 * can provide the pages of such a project.
 */
export async function findAnyServerInTopFolder(files: ProjectFiles): Promise<ProjectServer | null> {
  const names = await files.names('');
  const server = await findServerInFolder(files, '', names, { acceptsPageServers: true });
  if (server) return server;
  return names.includes('index.php') ? { file: 'index.php', language: 'php' } : null;
}

async function findFunctionOrPhpScript(
  files: ProjectFiles,
  folder: string,
  names: readonly string[],
): Promise<ProjectServer | null> {
  const serverlessFunction = await findServerInFolder(files, folder, names, {
    serverSigns: [FUNCTION],
  });
  if (serverlessFunction) return serverlessFunction;
  const script = names.find((name) => name.endsWith('.php'));
  return script ? { file: join(folder, script), language: 'php' } : null;
}

/**
 * Finds the server that is closest to the top folder of a project. Prefers other servers to serverless functions and
 * PHP scripts. Ignores files for which `isBuildOutput` returns true.
 */
export async function findServerOrServerlessFunction(
  files: ProjectFiles,
  isBuildOutput: (path: string) => Promise<boolean> = async () => false,
): Promise<ProjectServer | null> {
  // Searches one level of folders after the other, beginning with the top folder.
  let folders = [''];
  let fallback: ProjectServer | null = null;
  for (let depth = 0; depth <= MAX_DEPTH; depth += 1) {
    const innerFolders: string[] = [];
    for (const folder of folders) {
      const names = await files.names(folder);
      const server = await findServerInFolder(files, folder, names);
      if (server && !(await isBuildOutput(server.file))) return server;
      if (!fallback) {
        const candidate = await findFunctionOrPhpScript(files, folder, names);
        if (candidate && !(await isBuildOutput(candidate.file))) fallback = candidate;
      }
      const folderNames = names.filter((name) => !IGNORED_FOLDERS.test(name));
      innerFolders.push(...folderNames.map((name) => join(folder, name)));
    }
    folders = innerFolders;
  }
  return fallback;
}
