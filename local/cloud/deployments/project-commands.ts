import { readFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { z } from 'zod';
import { isThere } from '../../../base/node/is-there';

const named = z.record(z.string(), z.unknown()).default({});
const packageFile = z.looseObject({
  scripts: z.record(z.string(), z.string()).default({}),
  dependencies: named,
  devDependencies: named,
  optionalDependencies: named,
});

/** How a project is made ready, as its own files say it; null where there is nothing to do. */
interface ProjectCommands {
  install: string | null;
  build: string | null;
  start: string | null;
}

/** `next` would listen to the whole network. */
const toThisComputer = (script: string) =>
  script.replace(/\bnext start\b(?!.*(?:\s-H|--hostname))/, 'next start -H "$HOST"');

export async function readProjectCommands(folder: string): Promise<ProjectCommands> {
  const text = await readFile(join(folder, 'package.json'), 'utf8').catch(() => null);
  if (text === null) return { install: null, build: null, start: null };
  let content: z.output<typeof packageFile>;
  try {
    content = packageFile.parse(JSON.parse(text));
  } catch {
    throw new Error('The file package.json of this project cannot be read.');
  }
  const { scripts, dependencies, devDependencies, optionalDependencies } = content;
  const isPnpm = await isThere(join(folder, 'pnpm-lock.yaml'));
  const packages = { ...dependencies, ...devDependencies, ...optionalDependencies };
  const manager = isPnpm ? 'npx --yes pnpm' : 'npm';
  // A lockfile that lags behind the packages is no reason to keep an app offline.
  const options = isPnpm ? '--no-frozen-lockfile' : '--no-audit --no-fund';
  const start = [scripts.prestart, scripts.start].filter(Boolean).join(' && ');
  return {
    install: Object.keys(packages).length > 0 ? `${manager} install ${options}` : null,
    build: scripts.build ? `${manager} run build` : null,
    start: scripts.start ? toThisComputer(start) : null,
  };
}

/** Scripts find the project's own programs, without the seconds that a package manager takes. */
export const withOwnPrograms = (folder: string) =>
  [join(folder, 'node_modules', '.bin'), process.env.PATH].filter(Boolean).join(delimiter);
