import { basename, dirname, join, relative } from 'node:path';
import type { ProjectServer } from './find-server';
import type { ProjectFiles } from './project-files';

interface ServerStart {
  /** In the server's own folder. */
  start: string;
  /** What has to be there before, by a command at the top of the project. */
  build?: string;
  /** Else the server itself has to look for the port that it gets. */
  isGivenPort?: boolean;
  /** From npm, by their versions. */
  packages?: Record<string, string>;
}

const READS_PORT = /(?:env|ENV|environ)\W+(?:(?:get|fetch)\W+)?PORT\b/;
/** Where a program in Python is started by its own name, and does more than to listen, such as to make tables. */
const PREPARES = /^if __name__ ==[\s\S]*^\s+(?!print\(|.*\brun\()\w[\w.]*\(/m;
/** Where a server in Python has a thread of its own, beside something else, such as a bot. */
const RUNS_BESIDE =
  /^def (\w+)\(.*\n(?:[ \t].*\n|\n)*?[ \t].*\b(?:run|serve)\([\s\S]*\btarget *= *\1\b|\btarget *= *(?:lambda: *)?\w+\.(?:run|serve_forever)\b/m;

/** What Python runs, and the packages that this needs. */
function pythonStart(name: string, text: string): Omit<ServerStart, 'packages'> {
  const module = name.slice(0, -'.py'.length);
  if (name === 'manage.py') return { start: 'manage.py runserver $PORT', isGivenPort: true };
  const isFlask = /\bFlask\(/.test(text);
  const isProgram = PREPARES.test(text) || RUNS_BESIDE.test(text);
  if (isFlask && isProgram) return { start: name, build: 'flask' };
  if (isFlask) {
    return {
      start: `-m flask --app ${module} run --port $PORT`,
      build: 'flask',
      isGivenPort: true,
    };
  }
  if (/\bimport streamlit\b/.test(text)) {
    const start = `-m streamlit run ${name} --server.port $PORT --server.headless true`;
    return { start, build: 'streamlit', isGivenPort: true };
  }
  const [, app] = /^(\w+) *= *FastAPI\(/m.exec(text) ?? [];
  if (!app) return { start: name };
  if (isProgram) return { start: name, build: 'fastapi uvicorn' };
  const start = `-m uvicorn ${module}:${app} --port $PORT`;
  return { start, build: 'fastapi uvicorn', isGivenPort: true };
}

/** The program that a server keeps awake stands in a file of its own, or in the server's. */
async function programBeside(
  files: ProjectFiles,
  folder: string,
  name: string,
  text: string,
): Promise<string> {
  if (!RUNS_BESIDE.test(text)) return name;
  const takesServer = new RegExp(`^(?:from|import) +${name.slice(0, -'.py'.length)}\\b`, 'm');
  for (const other of await files.names(folder)) {
    const isProgram = other.endsWith('.py') && !other.startsWith('test_');
    if (isProgram && takesServer.test((await files.read(join(folder, other))) ?? '')) return other;
  }
  return name;
}

async function startPython(
  files: ProjectFiles,
  folder: string,
  name: string,
  text: string,
): Promise<ServerStart> {
  const program = await programBeside(files, folder, name, text);
  const { start, build: packages, isGivenPort } = pythonStart(program, text);
  const lists = [join(folder, 'requirements.txt'), 'requirements.txt'];
  const isThere = await Promise.all(lists.map(files.has));
  const list = lists[isThere.indexOf(true)];
  if (!list && !packages) return { start: `python3 ${start}`, isGivenPort };
  const wanted = [list && `-r ${list}`, packages].filter(Boolean).join(' ');
  return {
    start: `${join(relative(folder, ''), '.venv/bin/python')} ${start}`,
    build: `python3 -m venv .venv && .venv/bin/pip install ${wanted}`,
    isGivenPort,
  };
}

async function startNode(
  files: ProjectFiles,
  folder: string,
  name: string,
  text: string,
): Promise<ServerStart> {
  if (/\bBun\.serve\(/.test(text)) return { start: `bun ${name}` };
  if (/\bDeno\.serve\(/.test(text)) return { start: `deno run -A ${name}` };
  const hasPackages = folder !== '' && (await files.has(join(folder, 'package.json')));
  const build = hasPackages ? `npm install --prefix ${folder}` : undefined;
  // An older Node.js reads no types, and a newer one not all of them.
  return name.endsWith('ts')
    ? { start: `tsx ${name}`, build, packages: { tsx: '^4' } }
    : { start: `node ${name}`, build };
}

type StartedServer = ProjectServer & { language: Exclude<ProjectServer['language'], 'function'> };

async function startOf(
  files: ProjectFiles,
  { file, language }: StartedServer,
  text: string,
): Promise<ServerStart> {
  const [folder, name] = [dirname(file).replace(/^\.$/, ''), basename(file)];
  switch (language) {
    case 'node':
      return startNode(files, folder, name, text);
    case 'python':
      return startPython(files, folder, name, text);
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

/** For a server that no script of the project starts yet. */
export async function howServerStarts(
  files: ProjectFiles,
  server: StartedServer,
): Promise<ServerStart> {
  const text = (await files.read(server.file)) ?? '';
  const start = await startOf(files, server, text);
  return { ...start, isGivenPort: start.isGivenPort || READS_PORT.test(text) };
}
