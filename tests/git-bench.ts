/** `npm run bench:git`: what watching, reading and moving a large project costs beside git itself. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { copyFile, mkdir, mkdtemp, readdir, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay, performance } from 'node:perf_hooks';
import type {
  ConversationMetadataPatch,
  ConversationRecord,
} from '../app/features/project-source/contract/conversation-record';
import { watchFolderTree } from '../app/features/project-source/main/files/folder-tree-watch';
import { makeStatusSlow } from '../app/features/project-source/main/project-fixture';
import { readProjectRoot } from '../app/features/project-source/main/roots/trusted-project-root';
import { ConversationFolders } from '../app/features/project-source/main/workspace/conversation-folders';
import { readGitDiffList } from '../app/features/project-source/main/workspace/diffs/git-diffs';
import {
  buildLocalContext,
  contextToMetadata,
} from '../app/features/project-source/main/workspace/git-context';
import { findLeftOutOfCheckout } from '../app/features/project-source/main/workspace/git-paths';
import { GitContextService } from '../app/features/project-source/main/workspace/observation/git-context-service';
import { moveConversationToWorktree } from '../app/features/project-source/main/workspace/worktrees/move-conversation';
import { worktreeContainer } from '../app/features/project-source/main/workspace/worktrees/worktree-names';
import { runGit } from '../base/node/git';

const FOLDERS = 2000;
const FILES_OF_FOLDER = 10;
const PACKAGES = 3000;
const ROUNDS = 9;
const CHANGES = 300;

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
  await runGit(['init', '-qb', 'main'], root);
}

/** The same folders, read one after another. */
async function plainWalk(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    if (!entry.isDirectory() || entry.name === 'node_modules' || entry.name === '.git') continue;
    await plainWalk(join(folder, entry.name));
  }
}

const print = (name: string, value: number, unit = 'x') =>
  console.log(`${name}\t${value.toFixed(2)}\t${unit}`);

async function measureWatch(root: string): Promise<void> {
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
  print('watch-start-ratio', median(starts) / median(walks));
  print('longest-block', Math.max(...blocks), 'ms');
}

/** Git as anybody would start it. */
async function bareGit(folder: string, ...args: string[]): Promise<void> {
  const child = spawn('git', args, { cwd: folder, stdio: ['ignore', 'pipe', 'ignore'] });
  child.stdout.resume();
  await once(child, 'close');
}

async function measureRuns(root: string): Promise<void> {
  const [bare, runs]: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS * 10; round += 1) {
    bare.push(await timed(() => bareGit(root, '--version')));
    runs.push(await timed(() => runGit(['--version'], root, { gitPath: 'git' })));
  }
  print('run-ratio', median(runs) / median(bare));
}

/** 300 changes among the project's 20,000 files. */
async function makeChanges(root: string): Promise<string[]> {
  const asSomebody = ['-c', 'user.name=A', '-c', 'user.email=a@b'];
  await runGit(['add', '.'], root, { timeoutMs: 60_000 });
  await runGit([...asSomebody, 'commit', '-qm', 'All'], root, { timeoutMs: 60_000 });
  const changed = Array.from(
    { length: CHANGES },
    (_, number) => `area-${number % 40}/part-${number}/${number % FILES_OF_FOLDER}.ts`,
  );
  await Promise.all(changed.map((path) => writeFile(join(root, path), 'changed')));
  return changed;
}

async function measureChangeList(root: string): Promise<void> {
  const roots = [readProjectRoot(root) ?? root];
  const [bare, reads]: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round += 1) {
    bare.push(
      await timed(() =>
        Promise.all([
          bareGit(root, 'rev-parse', '--verify', '--quiet', 'HEAD'),
          bareGit(root, 'status', '--porcelain=v1', '-z', '--untracked-files=all'),
          bareGit(root, 'diff', '--cached', '--raw', '--no-abbrev', '-z'),
        ]),
      ),
    );
    reads.push(await timed(() => readGitDiffList(root, 'unstaged', roots)));
  }
  print('change-list-ratio', median(reads) / median(bare));
}

async function measureMove(root: string, changed: readonly string[]): Promise<void> {
  const folders = `${root}-worktrees`;
  let stored: ConversationRecord = {};
  const services = {
    isProjectRootRegistered: () => true,
    registerProjectRoot: async () => {},
    folders: new ConversationFolders(),
    conversations: {
      fetchConversationForPromptContext: async () => stored,
      updateConversationGitMetadata: async (
        _id: string,
        { metadata }: ConversationMetadataPatch,
      ) => {
        stored = { metadata };
        return stored;
      },
    },
  };
  const [plain, moves]: [number[], number[]] = [[], []];
  try {
    for (let round = 0; round < ROUNDS; round += 1) {
      const worktree = join(folders, String(round));
      plain.push(
        await timed(async () => {
          await bareGit(root, 'worktree', 'add', '-b', `plain-${round}`, worktree);
          for (const path of changed) await copyFile(join(root, path), join(worktree, path));
        }),
      );
      const request = { conversationId: 'c', projectPath: root, baseBranch: 'main' };
      moves.push(
        await timed(async () => {
          const answer = await moveConversationToWorktree(request, services);
          if (!answer.success) throw new Error(answer.error);
        }),
      );
    }
  } finally {
    await rm(folders, { recursive: true, force: true });
    await rm(worktreeContainer(root), { recursive: true, force: true });
  }
  print('worktree-ratio', median(moves) / median(plain));
}

async function measurePrompt(root: string): Promise<void> {
  await makeStatusSlow(root, 5);
  const git = contextToMetadata(await buildLocalContext(root));
  const waits: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const service = new GitContextService({ isProjectRootRegistered: () => true });
    waits.push(await timed(() => service.promptContext(git)));
  }
  print('prompt-wait', Math.max(...waits), 'ms');
}

const root = await realpath(await mkdtemp(join(tmpdir(), 'git-bench-')));
try {
  await makeProject(root);
  await measureWatch(root);
  await measureRuns(root);
  const changed = await makeChanges(root);
  await measureChangeList(root);
  await measureMove(root, changed);
  await measurePrompt(root);
} finally {
  await rm(root, { recursive: true, force: true, maxRetries: 10, retryDelay: 1000 });
}
