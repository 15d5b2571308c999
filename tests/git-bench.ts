/** `npm run bench:git`: what it costs to watch a large project, and to run git by our own runner. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay, performance } from 'node:perf_hooks';
import { watchFolderTree } from '../app/features/project-source/main/files/folder-tree-watch';
import { findLeftOutOfCheckout } from '../app/features/project-source/main/workspace/git-paths';
import { runGit } from '../base/node/git';

const FOLDERS = 2000;
const FILES_OF_FOLDER = 10;
const PACKAGES = 3000;
const ROUNDS = 9;

const median = (values: number[]): number =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;

async function timed(operation: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await operation();
  return performance.now() - start;
}

async function makeFiles(folder: string, count: number): Promise<void> {
  await mkdir(folder, { recursive: true });
  await Promise.all(
    Array.from({ length: count }, (_, number) => writeFile(join(folder, `${number}.ts`), 'x')),
  );
}

/** A project of 20,000 files beside its packages. */
async function makeProject(root: string): Promise<void> {
  for (let number = 0; number < FOLDERS; number += 1) {
    await makeFiles(join(root, `area-${number % 40}`, `part-${number}`), FILES_OF_FOLDER);
  }
  for (let number = 0; number < PACKAGES; number += 1) {
    await makeFiles(join(root, 'node_modules', `package-${number}`), 5);
  }
  await writeFile(join(root, '.gitignore'), 'node_modules\n');
  await runGit(['init', '-q'], root);
}

/** The same folders, read one after another. */
async function plainWalk(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    if (!entry.isDirectory() || entry.name === 'node_modules' || entry.name === '.git') continue;
    await plainWalk(join(folder, entry.name));
  }
}

const root = await mkdtemp(join(tmpdir(), 'git-bench-'));
try {
  await makeProject(root);
  const walks: number[] = [];
  const starts: number[] = [];
  const blocks: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    walks.push(await timed(() => plainWalk(root)));
    const delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    let watch: Awaited<ReturnType<typeof watchFolderTree>> | undefined;
    starts.push(
      await timed(async () => {
        watch = await watchFolderTree(root, {
          findLeftOut: (folders) => findLeftOutOfCheckout('git', root, folders),
          onChange() {},
        });
      }),
    );
    watch?.close();
    delay.disable();
    blocks.push(delay.max / 1e6);
  }
  const bare = () => once(spawn('git', ['--version'], { stdio: 'ignore' }), 'exit');
  const [bareStarts, runs]: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS * 10; round += 1) {
    bareStarts.push(await timed(bare));
    runs.push(await timed(() => runGit(['--version'], root, { gitPath: 'git' })));
  }
  const print = (name: string, value: number, unit: string) =>
    console.log(`${name}\t${value.toFixed(2)}\t${unit}`);
  print('watch-start-ratio', median(starts) / median(walks), 'x');
  print('longest-block', Math.max(...blocks), 'ms');
  print('run-ratio', median(runs) / median(bareStarts), 'x');
} finally {
  await rm(root, { recursive: true });
}
