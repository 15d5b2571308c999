import { basename, dirname, join, relative } from 'node:path';
import type { ProjectServer } from './find-server';
import type { ProjectFiles } from './project-files';

interface ServerStartCommands {
  /** The command that starts the server. It runs in the server's folder. */
  start: string;
  /**
   * The command that prepares the server, for example by installing packages. It runs before `start`, in the project's
   * top folder.
   */
  build?: string;
  /**
   * Whether the start command passes the port to the server. If not, the author has to make the server read the
   * variable PORT.
   */
  isGivenPort?: boolean;
  /** The npm packages that the start command needs, with their versions. */
  packages?: Record<string, string>;
}

const USES_PORT_VARIABLE = /(?:env|ENV|environ)\W+(?:(?:get|fetch)\W+)?PORT\b/;
/**
 * Matches Python files that, when run directly, do other work besides starting the server, such as creating database
 * tables.
 */
const DOES_MORE_THAN_SERVE = /^if __name__ ==[\s\S]*^\s+(?!print\(|.*\brun\()\w[\w.]*\(/m;
/** Matches Python files that run the server in a separate thread, next to another program such as a bot. */
const RUNS_IN_THREAD =
  /^def (\w+)\(.*\n(?:[ \t].*\n|\n)*?[ \t].*\b(?:run|serve)\([\s\S]*\btarget *= *\1\b|\btarget *= *(?:lambda: *)?\w+\.(?:run|serve_forever)\b/m;

/**
 * Returns how Python starts a server: the arguments of the `python` command, and the packages that the server needs.
 */
function getPythonStartOptions(
  name: string,
  text: string,
): { pythonArguments: string; packages?: string; isGivenPort?: boolean } {
  if (name === 'manage.py') {
    return { pythonArguments: 'manage.py runserver $PORT', isGivenPort: true };
  }
  const module = name.slice(0, -'.py'.length);
  const isProgram = DOES_MORE_THAN_SERVE.test(text) || RUNS_IN_THREAD.test(text);
  if (/\bFlask\(/.test(text)) {
    const packages = 'flask';
    if (isProgram) return { pythonArguments: name, packages };
    const pythonArguments = `-m flask --app ${module} run --port $PORT`;
    return { pythonArguments, packages, isGivenPort: true };
  }
  if (/\bimport streamlit\b/.test(text)) {
    const pythonArguments = `-m streamlit run ${name} --server.port $PORT --server.headless true`;
    return { pythonArguments, packages: 'streamlit', isGivenPort: true };
  }
  const fastApiVariable = /^(\w+) *= *FastAPI\(/m.exec(text)?.[1];
  if (fastApiVariable) {
    const packages = 'fastapi uvicorn';
    if (isProgram) return { pythonArguments: name, packages };
    const pythonArguments = `-m uvicorn ${module}:${fastApiVariable} --port $PORT`;
    return { pythonArguments, packages, isGivenPort: true };
  }
  return { pythonArguments: name };
}

/**
 * Returns the name of the Python file to start. If the server runs in a thread of another program, such as a bot, this
 * may be the file that imports the server.
 */
async function findMainProgram(
  files: ProjectFiles,
  folder: string,
  name: string,
  text: string,
): Promise<string> {
  if (!RUNS_IN_THREAD.test(text)) return name;
  const module = name.slice(0, -'.py'.length);
  const importsServer = new RegExp(`^(?:from|import) +${module}\\b`, 'm');
  for (const fileName of await files.names(folder)) {
    const mayBeProgram = fileName.endsWith('.py') && !fileName.startsWith('test_');
    if (!mayBeProgram) continue;
    const program = (await files.read(join(folder, fileName))) ?? '';
    if (importsServer.test(program)) return fileName;
  }
  return name;
}

/** Returns how to start a Python server in the given folder. `text` is the source code. */
async function getPythonStart(
  files: ProjectFiles,
  folder: string,
  name: string,
  text: string,
): Promise<ServerStartCommands> {
  const program = await findMainProgram(files, folder, name, text);
  const { pythonArguments, packages, isGivenPort } = getPythonStartOptions(program, text);
  const possiblePackageLists = [join(folder, 'requirements.txt'), 'requirements.txt'];
  const listsExist = await Promise.all(possiblePackageLists.map(files.has));
  const packageList = possiblePackageLists.find((_, index) => listsExist[index]);
  if (!packageList && !packages) return { start: `python3 ${pythonArguments}`, isGivenPort };

  const pipArguments = [packageList && `-r ${packageList}`, packages].filter(Boolean).join(' ');
  // The build creates `.venv` in the project's top folder, but the start command runs in the server's folder.
  const python = join(relative(folder, ''), '.venv/bin/python');
  return {
    start: `${python} ${pythonArguments}`,
    build: `python3 -m venv .venv && .venv/bin/pip install ${pipArguments}`,
    isGivenPort,
  };
}

/** Returns how to start a JavaScript or TypeScript server in the given folder. `text` is the source code. */
async function getNodeStart(
  files: ProjectFiles,
  folder: string,
  name: string,
  text: string,
): Promise<ServerStartCommands> {
  if (/\bBun\.serve\(/.test(text)) return { start: `bun ${name}` };
  if (/\bDeno\.serve\(/.test(text)) return { start: `deno run -A ${name}` };
  const hasPackages = folder !== '' && (await files.has(join(folder, 'package.json')));
  const build = hasPackages ? `npm install --prefix ${folder}` : undefined;
  // Runs TypeScript with `tsx`, because older versions of Node.js can't run it, and newer ones don't support all of it.
  return name.endsWith('ts')
    ? { start: `tsx ${name}`, build, packages: { tsx: '^4' } }
    : { start: `node ${name}`, build };
}

type StartedServer = ProjectServer & { language: Exclude<ProjectServer['language'], 'function'> };

/** Returns how to start a server in the given programming language. `text` is its source code. */
async function getStartForLanguage(
  files: ProjectFiles,
  { file, language }: StartedServer,
  text: string,
): Promise<ServerStartCommands> {
  const [folder, name] = [dirname(file).replace(/^\.$/, ''), basename(file)];
  switch (language) {
    case 'node':
      return getNodeStart(files, folder, name, text);
    case 'python':
      return getPythonStart(files, folder, name, text);
    case 'ruby':
      return { start: `ruby ${name} -o $HOST -p $PORT`, isGivenPort: true };
    case 'go':
      return { start: 'go run .' };
    case 'php': {
      const pages = (await files.has('public/index.php')) ? ' -t public' : '';
      return { start: `php -S $HOST:$PORT${pages}`, isGivenPort: true };
    }
  }
}

/**
 * Returns the shell commands that start a server, such as `node server.js`. They are suggested to the user if the
 * project has no start script.
 */
export async function getServerStartCommands(
  files: ProjectFiles,
  server: StartedServer,
): Promise<ServerStartCommands> {
  const text = (await files.read(server.file)) ?? '';
  const start = await getStartForLanguage(files, server, text);
  return { ...start, isGivenPort: start.isGivenPort || USES_PORT_VARIABLE.test(text) };
}
