// `run.mjs dev` runs page and server as you edit them, `run.mjs start` the server with the built page.
import { spawn, spawnSync } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';

const [, , mode, ...parameters] = process.argv;
const isDevelopment = mode === 'dev';
const isWindows = process.platform === 'win32';
const python = join('.venv', isWindows ? 'Scripts\\python.exe' : 'bin/python');
/**
 * Holds the started processes, so that end can stop them.
 */
const children = [];

/**
 * Resolves with the exit code and never rejects, so callers compare the result with 0. A program
 * that can't be started, or that a signal ended, counts as 1.
 */
function start(command, args, env = {}) {
  const child = spawn(command, args, { stdio: 'inherit', env: { ...process.env, ...env } });
  children.push(child);
  return new Promise((resolve) => {
    child.on('error', (error) => {
      console.error(`${command}: ${error.message}`);
      resolve(1);
    });
    child.on('exit', (code) => resolve(code ?? 1));
  });
}

/** Several copies of the project may run at once. */
function findFreePort() {
  return new Promise((resolve, reject) => {
    const server = createServer().on('error', reject);
    // Port 0 lets the system choose a free port. It is released before the promise resolves, so
    // that the server can bind it.
    server.listen(0, '127.0.0.1', () => {
      const { port } = server.address();
      server.close(() => resolve(port));
    });
  });
}

async function installServer() {
  const packages = readFileSync('backend/requirements.txt', 'utf8');
  const installedNote = join('.venv', 'installed.txt');
  // The note holds the requirements as last installed, so any change to the file, even in a
  // comment, runs pip again.
  if (existsSync(installedNote) && readFileSync(installedNote, 'utf8') === packages) return true;
  console.log('Installing the packages of the server.');
  if (!existsSync(python)) {
    // A missing program gives the status null, so the search goes on from python3 to python.
    const installed = ['python3', 'python'].find(
      (name) => spawnSync(name, ['--version']).status === 0,
    );
    if (!installed) {
      console.error('The server needs Python 3.10 or newer. Install it and start again.');
      return false;
    }
    if ((await start(installed, ['-m', 'venv', '.venv'])) !== 0) return false;
  }
  const install = ['-m', 'pip', 'install', '--quiet', '--disable-pip-version-check'];
  if ((await start(python, [...install, '-r', 'backend/requirements.txt'])) !== 0) return false;
  // Written only after pip succeeds, so a failed installation is tried again at the next start.
  writeFileSync(installedNote, packages);
  return true;
}

async function runServer(port) {
  if (!(await installServer())) return 1;
  // Extra parameters go to uvicorn only in start mode; in development, Vite receives them.
  const options = isDevelopment ? ['--reload', '--reload-dir', 'backend'] : parameters;
  return start(python, ['-m', 'uvicorn', 'backend.main:app', '--port', String(port), ...options]);
}

function end(code) {
  for (const child of children) child.kill();
  process.exit(code);
}
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => end(0));

if (isDevelopment) {
  const port = await findFreePort();
  // Without its server the page can still be seen and worked on.
  void runServer(port);
  const vite = join('node_modules', 'vite', 'bin', 'vite.js');
  // Vite's configuration reads API_PORT to forward /api to this server. When Vite exits, end also
  // stops the server and passes on Vite's exit code.
  end(await start(process.execPath, [vite, ...parameters], { API_PORT: String(port) }));
} else {
  end(await runServer(process.env.PORT ?? 8000));
}
