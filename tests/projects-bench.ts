/** `npm run bench:projects`: measures how long creating a project takes, and how long it blocks the main process. */
import { mkdir, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { it } from 'vitest';
import { measureTime, median, runPlainGit } from './large-project';
import { WorkingApplication } from './working-application';

const STARTERS = 7;
const EMPTY_PROJECTS = 15;

/** The git commands that the application runs for an empty project, in the same order. */
const COMMANDS = `rev-parse --git-path info/exclude
init --quiet -b main --template=
read-tree --empty
add -A
write-tree
rev-parse --is-inside-work-tree
init --quiet -b main --template=
symbolic-ref --short HEAD
rev-parse --verify HEAD
config --get vostrel.starterBaseline
config user.name
config user.email
diff --name-only --diff-filter=U
rev-parse --path-format=absolute --git-common-dir
config --local --null --default= --get core.hooksPath
diff --cached --no-renames --name-only -z
write-tree
-c user.name=A -c user.email=a@b commit --quiet --allow-empty -m First
rev-parse HEAD
config vostrel.starterBaseline first`
  .split('\n')
  .map((line) => line.split(' '));

/** Returns the longest time that the application's main process was blocked during a period. */
async function longestBlock(file: string, from: number, to: number): Promise<number> {
  const notes = (await readFile(file, 'utf8')).trim().split('\n');
  const blocks = notes.map((note) => note.split(' ').map(Number));
  return Math.max(...blocks.map(([at = 0, length = 0]) => (at >= from && at <= to ? length : 0)));
}

it('measures how long creating a project from a starter takes', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'projects-bench-'));
  const file = join(folder, 'blocks');
  const working = await WorkingApplication.start(async () => {}, {
    BLOCKS_FILE: file,
    NODE_OPTIONS: `--import ${join(import.meta.dirname, 'block-monitor.mjs')}`,
  });
  const blocks: number[] = [];
  for (let round = 0; round < STARTERS; round += 1) {
    const begun = Date.now();
    const answer = await working.call('session.createProjectFolder', `shop ${round}`, 'nextjs');
    if (!answer.success) throw new Error(String(answer.error));
    // Waits for the first commit, which the application creates in the background.
    await delay(2000);
    blocks.push(await longestBlock(file, begun, Date.now()));
  }
  process.stdout.write(`longest-block\t${median(blocks).toFixed(1)}\tms\n`);
  await working.stop();
  await rm(folder, { recursive: true });
});

it('measures how long creating an empty project takes', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'projects-bench-'));
  const working = await WorkingApplication.start();
  const [byHand, created]: [number[], number[]] = [[], []];
  for (let round = 0; round < EMPTY_PROJECTS; round += 1) {
    const project = join(folder, String(round));
    await mkdir(project);
    byHand.push(
      await measureTime(async () => {
        for (const command of COMMANDS) await runPlainGit(project, ...command);
      }),
    );
    created.push(
      await working.page.evaluate(`(async () => {
        const start = performance.now();
        const answer = await DesktopBridge.session.createProjectFolder('empty ${round}');
        if (!answer.success) throw new Error(answer.error);
        return performance.now() - start;
      })()`),
    );
  }
  process.stdout.write(`create-ratio\t${(median(created) / median(byHand)).toFixed(2)}\tx\n`);
  await working.stop();
  await rm(folder, { recursive: true });
});
