/*
 * Measures how much slower the application's git operations are than plain git or a plain folder
 * walk, and prints one tab-separated line for each result. Started without a root folder, the
 * program creates a large project and starts itself again for each measurement, passing the name
 * and the folder. Started with both, it runs just that measurement on the existing project. The
 * measurements alternate between the bare work and the application's version within each round, so
 * that a change in the machine's load affects both, and they mostly compare medians.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readdir, realpath, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import {
  HostActionActorRole,
  HostActionRequest,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import type { ConversationRecord } from '../app/features/project-source/contract/conversation-record';
import { watchFolderTree } from '../app/features/project-source/main/files/folder-tree-watch';
import { readRealPathAndInode } from '../app/features/project-source/main/files/trusted-project-root';
import {
  HostOperationRouter,
  type HostOperationServices,
} from '../app/features/project-source/main/host-actions/host-operation-router';
import { slowDownGitStatus } from '../app/features/project-source/main/project-fixture';
import { ConversationFolders } from '../app/features/project-source/main/workspace/conversation-folders';
import { readGitDiffList } from '../app/features/project-source/main/workspace/diffs/git-diffs';
import {
  buildLocalContext,
  contextToMetadata,
} from '../app/features/project-source/main/workspace/git-context';
import { createCheckoutWatchFilter } from '../app/features/project-source/main/workspace/git-paths';
import { GitContextService } from '../app/features/project-source/main/workspace/observation/git-context-service';
import { moveConversationToWorktree } from '../app/features/project-source/main/workspace/worktrees/move-conversation';
import { HostOperationQueue } from '../app/main/backend/host-actions/host-operation-queue';
import { getWorktreesFolder, runGit, runGitAndSplitOutputAtNul } from '../base/node/git';
import { runChildProcessesThroughLauncher } from '../base/node/program-launcher';
import { measureBackup } from './backup-bench';
import { measureGitHubFetch } from './github-fetch-bench';
import {
  copyToWorktree,
  makeChanges,
  makeProject,
  measureTime,
  median,
  runPlainGit,
} from './large-project';
import { measurePinnedFetch } from './pinned-fetch-bench';

/**
 * The second argument is the path of this program, which measureAll needs to start it again. The
 * root is only passed to those child processes, so an empty root means that this is the outer
 * process.
 */
const [, script = '', selectedMeasurement = '', root = ''] = process.argv;
const ROUNDS = 9;

/**
 * The baseline for starting a watch: reads each folder one after another, and skips node_modules
 * and .git at every depth.
 */
async function readWithoutWatching(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    if (!entry.isDirectory() || entry.name === 'node_modules' || entry.name === '.git') continue;
    await readWithoutWatching(join(folder, entry.name));
  }
}

const print = (name: string, value: number, unit = 'x') =>
  console.log(`${name}\t${value.toFixed(2)}\t${unit}`);

/**
 * Compares starting a watch with merely reading the folders, and also records how long the start
 * keeps the event loop from running other work.
 */
async function measureWatch(): Promise<void> {
  const walks: number[] = [];
  const starts: number[] = [];
  const blocks: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    walks.push(await measureTime(() => readWithoutWatching(root)));
    const delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    let watch: Awaited<ReturnType<typeof watchFolderTree>> | undefined;
    starts.push(
      await measureTime(async () => {
        watch = await watchFolderTree(root, {
          createExclusionFilter: (folders) => createCheckoutWatchFilter('git', root, folders),
          onChange() {},
        });
      }),
    );
    // The watch is closed outside the measured function, so closing it doesn't count towards the
    // start time.
    watch?.close();
    delay.disable();
    // The histogram counts in nanoseconds: a maximum of 12,000,000 becomes 12 ms.
    blocks.push(delay.max / 1e6);
  }
  print('watch-start-ratio', median(starts) / median(walks));
  // Takes the worst round instead of the median, because a single long block is enough to make the
  // application stutter.
  print('longest-block', Math.max(...blocks), 'ms');
}

async function measureRuns(): Promise<void> {
  const [bare, runs]: [number[], number[]] = [[], []];
  // Runs 90 rounds instead of 9, because a single `git --version` is so short that its time varies
  // a lot.
  for (let round = 0; round < ROUNDS * 10; round += 1) {
    bare.push(await measureTime(() => runPlainGit(root, '--version')));
    runs.push(await measureTime(() => runGit(['--version'], root, { gitPath: 'git' })));
  }
  print('run-ratio', median(runs) / median(bare));
}

async function measureChangeList(): Promise<void> {
  const roots = [readRealPathAndInode(root) ?? root];
  const [bare, reads]: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round += 1) {
    // The three commands run at the same time, so the baseline is about as long as the slowest of
    // them, not their sum.
    bare.push(
      await measureTime(() =>
        Promise.all([
          runPlainGit(root, 'rev-parse', '--verify', '--quiet', 'HEAD'),
          runPlainGit(root, 'status', '--porcelain=v1', '-z', '--untracked-files=all'),
          runPlainGit(root, 'diff', '--cached', '--raw', '--no-abbrev', '-z'),
        ]),
      ),
    );
    reads.push(await measureTime(() => readGitDiffList(root, 'unstaged', roots)));
  }
  print('change-list-ratio', median(reads) / median(bare));
}

/** Creates a simple store for chats, and the other services that git operations need. */
function createServices(): HostOperationServices {
  const stored = new Map<string, ConversationRecord>();
  // A chat that was never stored still gets a record, with the project's root as its workspace.
  // That is why callers can use any new id without creating the chat first.
  const read = (id: string) =>
    stored.get(id) ?? { id, project_id: 'p', host_runtime: { workspace_path: root } };
  const isProjectRootRegistered = () => true;
  return {
    isProjectRootRegistered,
    authorizeProjectRoot: async () => true,
    getAllowedProjectRoots: () => [],
    registerProjectRoot: async () => {},
    isSent: async () => false,
    folders: new ConversationFolders(),
    gitContextService: new GitContextService({ isProjectRootRegistered }),
    generateCommitDraft: async () => ({ message: 'Bench' }),
    conversations: {
      fetchConversationForPromptContext: async (id) => read(id),
      async updateConversationGitMetadata(id, { metadata }) {
        // Replaces the metadata but keeps the other fields, so a later read of the same chat sees
        // the result of the last move.
        stored.set(id, { ...read(id), metadata });
        return read(id);
      },
    },
  };
}

async function measureMove(): Promise<void> {
  // Lists the tracked files with unstaged changes. The plain copy needs the list to carry over
  // changes, as a move does. With -z, names with spaces or line breaks stay intact.
  const changed = await runGitAndSplitOutputAtNul(['diff', '--name-only', '-z'], root);
  const folders = `${root}-worktrees`;
  const services = createServices();
  const [plain, moves]: [number[], number[]] = [[], []];
  try {
    for (let round = 0; round < ROUNDS; round += 1) {
      const worktree = join(folders, `plain-${round}`);
      plain.push(await measureTime(() => copyToWorktree(root, worktree, changed)));
      const request = { conversationId: 'c', projectPath: root, baseBranch: 'main' };
      moves.push(
        await measureTime(async () => {
          const answer = await moveConversationToWorktree(request, services);
          // A failed move is reported in the answer and not thrown. Without this check, a quick
          // failure would count as a fast move.
          if (!answer.success) throw new Error(answer.error);
        }),
      );
    }
  } finally {
    await rm(folders, { recursive: true, force: true });
    await rm(getWorktreesFolder(root), { recursive: true, force: true });
  }
  print('worktree-ratio', median(moves) / median(plain));
}

/**
 * Measures how long it takes to create the worktrees of four new chats if the cloud service requests all four at the
 * same time.
 */
async function measureWorktreesOfFourChats(): Promise<void> {
  const queue = new HostOperationQueue();
  const router = new HostOperationRouter(createServices());
  let chats = 0;
  const begin = async () => {
    // Runs before the first await, so four calls started together get four different ids. Nine
    // rounds use chat-1 to chat-36, and no chat is asked for twice.
    chats += 1;
    const request = HostActionRequest.fromPartial({
      conversationId: `chat-${chats}`,
      actorRole: HostActionActorRole.HOST,
      operationName: 'project.ensure_coding_worktree',
    });
    const { outcome } = await queue.run(request, router.execute);
    if (outcome?.$case !== 'result') throw new Error(outcome?.error.message);
  };
  const changed = await runGitAndSplitOutputAtNul(['diff', '--name-only', '-z'], root);
  const folders = `${root}-worktrees`;
  let moves = 0;
  const move = () => copyToWorktree(root, join(folders, `bare-${++moves}`), changed);
  const four = async (work: () => Promise<void>) => {
    try {
      // The await is needed: without it, the finally block would start to delete the worktrees
      // while they are still being created. The deletion itself is not part of the measured time.
      return await measureTime(() => Promise.all(Array.from({ length: 4 }, work)));
    } finally {
      // Removes the worktrees, so that the system doesn't write them to disk during the next measurement.
      for (const made of [folders, getWorktreesFolder(root)]) {
        await rm(made, { recursive: true, force: true });
      }
      // The folders were deleted without telling git, which still has them registered. Pruning
      // removes these entries, so they don't pile up over the rounds.
      await runGit(['worktree', 'prune'], root);
    }
  };
  const [bare, chatted]: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round += 1) {
    bare.push(await four(move));
    chatted.push(await four(begin));
  }
  print('four-chats-ratio', median(chatted) / median(bare));
}

async function measurePrompt(): Promise<void> {
  await slowDownGitStatus(root, 5);
  // Read once and outside the measured time, after git status has been slowed down. Each round
  // passes the same metadata.
  const git = contextToMetadata(await buildLocalContext(root));
  const waits: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    // A new service for each round, so that nothing an earlier one remembers can shorten the wait.
    const service = new GitContextService({ isProjectRootRegistered: () => true });
    waits.push(await measureTime(() => service.promptContext(git)));
  }
  print('prompt-wait', Math.max(...waits), 'ms');
}

/** The folder with the built programs of the application. The benchmark is built next to it. */
const SCRIPTS = join(import.meta.dirname, '../release');

/**
 * The keys are the names accepted on the command line, and their order is the order in which
 * measureAll runs them.
 */
const MEASURES: Record<string, () => Promise<void>> = {
  watch: measureWatch,
  runs: measureRuns,
  'change-list': measureChangeList,
  worktree: measureMove,
  'four-chats': measureWorktreesOfFourChats,
  prompt: measurePrompt,
  'pinned-fetch': async () => print('pinned-fetch-ratio', await measurePinnedFetch()),
  'github-fetch': async () => print('github-fetch-ratio', await measureGitHubFetch()),
  backup: async () => print('backup-ratio', await measureBackup(SCRIPTS)),
};

/** Runs each measurement in a separate process, because starting git takes longer from a large process. */
async function measureAll(): Promise<void> {
  // On macOS the temporary folder is reached through a symbolic link. Resolving it gives the same
  // path that git reports.
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'git-bench-')));
  try {
    await makeProject(folder);
    await makeChanges(folder);
    for (const name of selectedMeasurement ? [selectedMeasurement] : Object.keys(MEASURES)) {
      const child = spawn(process.execPath, [script, name, folder], { stdio: 'inherit' });
      const [code] = await once(child, 'exit');
      // A failed measurement doesn't stop the following ones, but the whole run still ends with an
      // error code. A child killed by a signal has the code null and counts as failed too.
      if (code !== 0) process.exitCode = 1;
    }
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 1000 });
  }
}

// Starts git through the launcher process, as the application does.
runChildProcessesThroughLauncher(join(SCRIPTS, 'main/program-launcher.js'));
// Checked before measureAll, so a mistyped name fails at once and not after the large project has
// been created.
if (selectedMeasurement && !MEASURES[selectedMeasurement])
  throw new Error(`One of ${Object.keys(MEASURES).join(', ')}`);
await (root ? MEASURES[selectedMeasurement]?.() : measureAll());
