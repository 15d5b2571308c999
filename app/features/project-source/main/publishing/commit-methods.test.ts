/*
 * Tries the ways in which a chat's changes can be committed on repositories that are hard to
 * commit in. For each pair, `openProject` creates a fresh project, the repository's `prepare`
 * brings it into the difficult state, and the commit method acts on it. The test then compares the
 * reported outcome, the files in HEAD and what is still staged with the repository's expectations.
 * The pairs run concurrently and share one set of test servers and one home folder, so each needs
 * a project name of its own. Separate tests at the end cover cancelling, secret keys, renames and
 * nested worktrees.
 */
import { mkdir, readFile, rename, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it as test } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { EventStream } from '../../../../../local/agent-runtime/event-stream';
import type { ToolCallContext } from '../../../../../local/agent-runtime/tools/agent-tool';
import { ShellCommands } from '../../../../../local/agent-runtime/tools/shell-commands';
import { createShellTools } from '../../../../../local/agent-runtime/tools/shell-tools';
import type { TestCaller } from '../../../../../local/cloud/test-service';
import { type GitHub, isGhInstalled } from '../../../../../tests/github/github';
import type { GitOperation, UserFilesDecision } from '../../contract/git-actions';
import { createGitHubCommands } from '../custody/github/github-commands';
import {
  publishCurrentWorkspace,
  tryCreatePublishPlan,
} from '../deployments/publish-current-workspace';
import { MissingConsentError, syncGithubRepository } from '../github-sync/sync-github-repository';
import { commitFile, makeRepository } from '../project-fixture';
import { createGitHubPullRequestService } from '../pull-requests/github/github-pull-requests';
import { runGitActionForProject } from '../workspace/actions/run-git-action';
import { stageProjectFile } from '../workspace/diffs/file-actions';
import type { GitContextService } from '../workspace/observation/git-context-service';
import { startGitHubAndCloudTestServers } from './github-and-cloud-fixture';

/**
 * Skips the tests on computers without the `gh` command.
 */
const it = test.runIf(isGhInstalled);

let github: GitHub;
let owner: TestCaller;
let home: string;
const commands = createGitHubCommands({ commandCredential: async () => ({ token: null }) });
let desk: Awaited<ReturnType<typeof startGitHubAndCloudTestServers>>;
let count = 0;

beforeAll(async () => {
  desk = await startGitHubAndCloudTestServers(commands);
  ({ github, owner, home } = desk);
});
afterAll(() => desk.close());

interface Place {
  name: string;
  folder: string;
  git(...args: string[]): Promise<string>;
}

/** Creates a checkout on the branch “idea” of a new project on GitHub. */
async function openProject(): Promise<Place> {
  // Counts up before the first `await`, so that concurrent calls can't get the same name. The
  // first project is “shop-1”.
  count += 1;
  const name = `shop-${count}`;
  const folder = join(home, name);
  await mkdir(folder);
  await makeRepository(folder);
  await github.createRepository(`ada/${name}`);
  const git = (...args: string[]) => runGit(args, folder);
  await commitFile(folder, 'index.html', 'Shop');
  await git('remote', 'add', 'origin', `https://github.com/ada/${name}.git`);
  await git('push', '-q', 'origin', 'main');
  // The branch starts at the commit that was just pushed as `main`, and is itself not pushed yet.
  await git('checkout', '-qb', 'idea');
  return { name, folder, git };
}

const drafts = {
  generateCommitDraft: async () => ({ message: 'Drafted' }),
  generatePullRequestDraft: async () => ({ title: 'A change', body: 'For the shop.' }),
};

interface Outcome {
  isDone: boolean;
  said: string;
}

/**
 * A refusal should arrive as `isDone: false` with the text for the user, not as a rejection,
 * because the tests compare that text.
 */
type CommitMethod = (place: Place) => Promise<Outcome>;

/**
 * Builds a method that runs one git action. It reads the folder only when it is called, which
 * matters because `prepare` may have replaced the folder in `place`.
 */
const action =
  (operation: GitOperation): CommitMethod =>
  async ({ folder }) => {
    const writing = { ...drafts, getAllowedProjectRoots: () => [folder] };
    const pullRequests = createGitHubPullRequestService({ commands, writing });
    const result = await runGitActionForProject(
      {
        operation,
        projectPath: folder,
        expectedBranch: 'idea',
        isSent: async () => true,
        baseBranch: 'main',
        conversationId: null,
        conversationTitle: null,
        latestUserText: null,
        modelSelection: null,
      },
      {
        ...writing,
        isProjectRootRegistered: () => true,
        gitContextService: { pullRequests, invalidate() {} } as unknown as GitContextService,
      },
    );
    return { isDone: result.success, said: result.success ? result.message : result.error };
  };

const COMMIT_METHODS: Record<string, CommitMethod> = {
  'Commit changes': action('commit'),
  'Commit staged': async (place) => {
    // A plain `git add` fails while `.git/index.lock` exists. The repository with a leftover lock
    // can therefore pass only if this first step, which uses the app's own staging, has cleared
    // the lock.
    await stageProjectFile(place.folder, 'readme.md');
    // Stages everything, including files with keys, so the action itself has to leave those out.
    await place.git('add', '-A');
    return action('commit-staged')(place);
  },
  'Create pull request': action('create-pr'),
  'Sync GitHub': ({ name, folder }) => {
    // Plays a user who agrees to everything. The first press has no decision about the user's own
    // files. If it fails with `MissingConsentError`, the second press takes along all files that
    // the question lists. Any other error is thrown again and becomes an outcome with `isDone:
    // false` in the last handler.
    const press = (ownFiles?: UserFilesDecision) =>
      syncGithubRepository(folder, {
        commands,
        knownRepository: `ada/${name}`,
        repositoryName: name,
        assertCurrent() {},
        draftMessage: async () => 'Drafted',
        ownFiles,
        sendsOwnCommits: true,
      });
    return press()
      .catch((error) => {
        if (!(error instanceof MissingConsentError)) throw error;
        return press({ names: error.question.ownFiles ?? [], takesAlong: true });
      })
      .then(
        ({ notice = '' }) => ({ isDone: true, said: notice }),
        (error: Error) => ({ isDone: false, said: error.message }),
      );
  },
  async Publish({ folder }) {
    // The project must first exist in the cloud with this folder as its checkout, because the
    // publish request refers to it by `id`.
    const { id } = await owner.json<{ id: string }>('POST', '/projects', {
      name: 'Shop',
      source_provider: 'github',
      checkout: {
        device_id: 'desk',
        local_path: folder,
        realpath_key: `path:${folder}`,
        git_remote_fingerprint: 'r',
        git_root_fingerprint: folder,
        checkout_kind: 'primary',
      },
    });
    const options = desk.publisherOptions([folder]);
    // Creates a plan before publishing. Its return value isn't used here.
    await tryCreatePublishPlan(folder, 'main', { ...options, isSent: async () => true });
    const request = { projectId: id, projectPath: folder };
    const result = await publishCurrentWorkspace(request, options);
    return { isDone: result.success, said: result.success ? (result.notice ?? '') : result.error };
  },
  async 'the agent'({ folder }) {
    const tasks = new ShellCommands(new EventStream((text) => text), join(home, 'output'));
    // If no tool had this name, the optional calls below would yield `isDone: false` and an empty
    // text, and the comparison in the test would fail.
    const shell = createShellTools(tasks).find(({ name }) => name === 'project_shell');
    const around = {
      conversationId: 'c',
      folder,
      signal: AbortSignal.any([]),
      progress() {},
      gitSettingsFor: async () => ({}),
      followMerge: async () => '',
      changes: { recordStateBeforeFirstCommand: async () => {} },
    };
    // Writes another file with a key and then stages everything, as an agent might. The anchored
    // file lists in `REPOSITORIES` fail if “.env.local” gets into the commit.
    const command = 'echo KEY=2 > .env.local; git add -A && git commit -qm "Save"';
    const answer = await shell?.run({ command }, around as unknown as ToolCallContext);
    return { isDone: answer?.summary === 'exit=0', said: answer?.text ?? '' };
  },
};

/**
 * Must equal the method's key in `COMMIT_METHODS`. With another spelling, `except` would exclude
 * nothing.
 */
const BY_AGENT = 'the agent';
/**
 * The methods that also send commits away from this computer. Only they have to warn about a
 * submodule commit that others can't fetch.
 */
const SENT_TO_OTHERS = ['Create pull request', 'Sync GitHub', 'Publish'];

interface Repository {
  /**
   * Runs on a new project with the branch “idea” checked out. It may also change `place` itself,
   * and the method and all checks then use the changed values.
   */
  prepare(place: Place): Promise<unknown>;
  /**
   * Returns the pattern for what the user is told. Without it, any text is accepted, even an empty
   * one.
   */
  told?(methodName: string): RegExp;
  /**
   * The name of a method that isn't tried in this repository.
   */
  except?: string;
  /**
   * The expected content of each committed file, by path. The value of the key `''` is the list of all committed files.
   * Null if nothing may be committed.
   */
  committed: Record<string, string | RegExp> | null;
  /** Matches the names and contents of the files that must still be staged after the commit. */
  staged?: RegExp;
}

/**
 * Returns a `prepare` function that leaves one new file to commit and a pre-commit hook with the
 * given shell code. The file contains “draft”, which the formatting hooks turn into “done”.
 */
const refusedBy =
  (hook: string) =>
  async ({ folder }: Place) => {
    await writeFile(join(folder, 'a.txt'), 'draft\n');
    const path = join(folder, '.git/hooks/pre-commit');
    // Git ignores hooks that aren't executable, hence the mode.
    await writeFile(path, `#!/bin/sh\n${hook}\n`, { mode: 0o755 });
  };

/**
 * The folder must not exist yet, because `mkdir` without `recursive` fails otherwise.
 */
async function makeInner(folder: string): Promise<void> {
  await mkdir(folder);
  await makeRepository(folder);
}

const REPOSITORIES: Record<string, Repository> = {
  'with a file that holds keys': {
    async prepare({ folder }) {
      await writeFile(join(folder, 'a.txt'), 'one\n');
      await writeFile(join(folder, '.env'), 'KEY=secret\n');
    },
    told: () => /“\.env” .*left out/,
    committed: { '': /^a\.txt\nindex\.html\nreadme\.md$/, 'a.txt': 'one' },
  },
  'in which the user has staged a file that holds keys': {
    // The staged and the current version of the file differ. Neither may be committed, but the
    // file must stay staged. Methods that run `git add -A` replace the staged version with the
    // newer one, so `staged` accepts both.
    async prepare({ folder, git }) {
      await writeFile(join(folder, 'a.txt'), 'one\n');
      await writeFile(join(folder, '.env.development'), 'KEY=staged\n');
      await git('add', '-A');
      await writeFile(join(folder, '.env.development'), 'KEY=newer\n');
    },
    told: () => /“\.env\.development” .*left out/,
    committed: { '': /^a\.txt\nindex\.html\nreadme\.md$/ },
    staged: /^\.env\.development KEY=(?:staged|newer)$/,
  },
  'with a lock that a killed git has left': {
    async prepare({ folder }) {
      await writeFile(join(folder, 'a.txt'), 'one\n');
      await writeFile(join(folder, '.git/index.lock'), '');
      // Sets the lock's time to 1e9 seconds, which is in 2001. A recent lock could belong to a git
      // process that is still running.
      await utimes(join(folder, '.git/index.lock'), 1e9, 1e9);
    },
    committed: { 'a.txt': 'one' },
  },
  'with a hook that formats files and does not stage them': {
    except: BY_AGENT,
    prepare: refusedBy("sed -i 's/draft/done/' a.txt"),
    told: () =>
      /These files changed while Git hooks were running and were committed separately: a\.txt\./,
    committed: { 'a.txt': 'done' },
  },
  'whose hooks format files and have rules for messages': {
    except: BY_AGENT,
    // The formatted file needs a second commit, as in the previous repository. This hook refuses
    // messages in which a line starts with “Apply”, and “done” must still reach HEAD.
    async prepare(place) {
      await refusedBy("sed -i 's/draft/done/' a.txt")(place);
      const path = join(place.folder, '.git/hooks/commit-msg');
      await writeFile(path, '#!/bin/sh\n! grep "^Apply" "$1"\n', { mode: 0o755 });
    },
    committed: { 'a.txt': 'done' },
  },
  'in a worktree, with hooks that are named below “.git”': {
    except: BY_AGENT,
    async prepare(place) {
      const chat = join(home, `${place.name}-vostrel-worktrees/chat`);
      await refusedBy('echo Not like this. >&2; exit 1')(place);
      // In a worktree, `.git` is a file and not a folder, so this relative path leads nowhere from
      // there. The hook must run and refuse the commit all the same.
      await place.git('config', 'core.hooksPath', '.git/hooks');
      // Git checks out a branch in only one worktree at a time, so the main checkout has to leave
      // “idea” first.
      await place.git('checkout', '-q', '-f', 'main');
      await place.git('worktree', 'add', '-q', chat, 'idea');
      // Points the method and the later checks to the worktree. The name stays, since it
      // identifies the repository on GitHub.
      Object.assign(place, {
        folder: chat,
        git: (...args: string[]) => runGit(args, chat),
      });
      // The file that `refusedBy` wrote is in the main checkout, so the worktree needs a change of
      // its own.
      await writeFile(join(chat, 'a.txt'), 'draft');
    },
    told: () => /Not like this/,
    committed: null,
  },
  'with a hook that needs packages': {
    prepare: refusedBy('lint-staged'),
    // The agent sees the output of the shell, while the other methods must explain what to do. The
    // `s` flag lets the pattern span several lines of hook output.
    told: (methodName) =>
      methodName === BY_AGENT
        ? /not found/
        : /^Nothing was committed\. .*not found\. Ask the agent to install the project's packages\.$/s,
    committed: null,
  },
  'with a commit in a submodule that only this computer has': {
    async prepare({ folder, name, git }) {
      const origin = join(home, `${name}-part`);
      await makeInner(origin);
      const local = ['-c', 'protocol.file.allow=always'];
      await git(...local, 'submodule', '--quiet', 'add', origin, 'part');
      await git('commit', '-qm', 'Add a part');
      // Commits inside the submodule without pushing, so the project now has a changed submodule
      // whose commit is missing in `origin`.
      await commitFile(join(folder, 'part'), 'new.txt', 'new');
    },
    told: (methodName) =>
      SENT_TO_OTHERS.includes(methodName)
        ? /“part” uses a commit that isn’t pushed yet.*git -C .* push/s
        : /^/,
    committed: { '': /part/ },
  },
  'with another repository among its files': {
    // A plain `git add` would record such a folder as a link to a commit, without its files.
    prepare: ({ folder }) => makeInner(join(folder, 'inner')),
    except: BY_AGENT,
    told: () => /“inner” is a separate Git repository/,
    committed: null,
  },
  "with a worktree of the user's own among its files": {
    // Unlike a separate repository, the worktree must not stop the commit. It is just left out,
    // and “a.txt” gives the methods something to commit.
    async prepare({ folder, git }) {
      await writeFile(join(folder, 'a.txt'), 'one\n');
      await git('worktree', 'add', '-q', '.worktrees/other');
    },
    except: BY_AGENT,
    committed: { '': /^a\.txt\nindex\.html\nreadme\.md$/ },
  },
  'of which 26,000 files were deleted': {
    // Adds the files to the index and never writes them to disk, so that git sees them as deleted.
    // They share one blob, which keeps this quick. The paths have about 82 characters each, or 2.1
    // million in total, more than Linux accepts by default as the arguments of one command.
    async prepare({ git, folder }) {
      const blob = await git('hash-object', '-w', 'readme.md');
      const long = 'a-folder-with-quite-a-long-name/and-another-one-that-is-not-much-shorter';
      const lines = Array.from({ length: 26_000 }, (_, n) => `100644 ${blob}\t${long}/${n}.txt\n`);
      await runGit(['update-index', '--index-info'], folder, { input: lines.join('') });
      await git('commit', '-qm', 'Many');
      // Pushes the files to `main` as well, so that the branch differs from it only by the
      // deletion.
      await git('push', '-q', 'origin', 'idea:main');
    },
    committed: { '': /^index\.html\nreadme\.md$/ },
  },
  'with file names that are not valid text': {
    async prepare({ folder }) {
      // The first name has a byte that isn't valid UTF-8, the second looks like an option, and the
      // third contains quotes and a line break. Git prints the byte 0xFC in octal, which is the
      // `\374` in the expected list.
      const names = [Buffer.from('gr\xfcn.txt', 'latin1'), '-q.txt', 'a "b"\n.txt'];
      for (const name of names) {
        // Joins the path as bytes, because a string would be encoded as UTF-8 and couldn't hold
        // the single byte.
        await writeFile(Buffer.concat([Buffer.from(`${folder}/`), Buffer.from(name)]), 'one\n');
      }
    },
    committed: { '': /gr\\374n\.txt/, './-q.txt': 'one' },
  },
};

describe.concurrent.each(Object.entries(REPOSITORIES))(
  'in a repository %s',
  (_name, repository) => {
    const methods = Object.entries(COMMIT_METHODS).filter(
      ([methodName]) => methodName !== repository.except,
    );
    it.each(methods)(
      "the action “%s” either commits the chat's changes, or explains to the user why nothing was committed",
      async (methodName, commit) => {
        const place = await openProject();
        await repository.prepare(place);
        // Must come after `prepare`, which may add commits of its own.
        const before = await place.git('rev-parse', 'HEAD');
        const { isDone, said } = await commit(place);
        expect({ isDone, said }).toEqual({
          isDone: repository.committed !== null,
          said: expect.stringMatching(repository.told?.(methodName) ?? /^/),
        });
        if (!repository.committed) expect(await place.git('rev-parse', 'HEAD')).toBe(before);
        for (const [path, content] of Object.entries(repository.committed ?? {})) {
          // The empty key asks for the list of files, since `git show` with an empty path would
          // print only the top folder.
          const show = path ? ['show', `HEAD:${path}`] : ['ls-tree', '-r', '--name-only', 'HEAD'];
          expect(await place.git(...show)).toMatch(content);
        }
        const staged = (await place.git('diff', '--cached', '--name-only'))
          .split('\n')
          .filter(Boolean);
        // Reads each file from the index, not from disk, so the pattern sees the version that is
        // actually staged.
        const texts = staged.map(async (name) => `${name} ${await place.git('show', `:${name}`)}`);
        expect((await Promise.all(texts)).join('\n')).toMatch(repository.staged ?? /^/);
      },
    );
  },
);

/**
 * Returns the state of a checkout: its index, status, refs, stashes, settings and ignore rules, but not the contents of
 * its files.
 */
async function stateOf({ folder, git }: Place): Promise<string[]> {
  const asked = [
    ['ls-files', '--stage'],
    ['status', '--porcelain', '--ignored'],
    ['for-each-ref'],
    ['stash', 'list'],
    ['config', '--list', '--local'],
  ];
  const said = await Promise.all(asked.map((args) => git(...args)));
  // Git's commands above don't print this file, so a rule added to it might otherwise go
  // unnoticed.
  return [...said, await readFile(join(folder, '.git/info/exclude'), 'utf8')];
}

it('“Sync GitHub” changes nothing in the repository if the user cancels it', async () => {
  const place = await openProject();
  await mkdir(join(place.folder, 'settings'));
  // Only “a.txt” is an ordinary file. The others hold keys by their names, one of them in a
  // subfolder and one staged, and the question must not offer them.
  for (const name of ['a.txt', '.env', '.env.development', 'settings/.env']) {
    await writeFile(join(place.folder, name), name);
  }
  await place.git('add', '.env.development');
  const before = await stateOf(place);
  const press = syncGithubRepository(place.folder, {
    commands,
    knownRepository: `ada/${place.name}`,
    repositoryName: place.name,
    assertCurrent() {},
    draftMessage: async () => 'Drafted',
  });
  // Cancelling means that no second call with a decision follows.
  await expect(press).rejects.toMatchObject({ question: { ownFiles: ['a.txt'] } });
  expect(await stateOf(place)).toEqual(before);
});

it.each(['Commit changes', 'Commit staged', 'Create pull request'])(
  "the action “%s” doesn't commit a new file with secret keys, and tells the user that the file was left out",
  async (methodName) => {
    const place = await openProject();
    // The key file is the only change, so nothing is left to commit without it. Each action words
    // this differently, which is why the pattern has three beginnings.
    await writeFile(join(place.folder, '.env'), 'KEY=secret\n');
    const outcome = await COMMIT_METHODS[methodName]?.(place);
    expect(outcome).toEqual({
      isDone: false,
      said: expect.stringMatching(/^(?:There are no|No staged|No branch).*“\.env” was left out/),
    });
  },
);

it('a commit includes a file that was renamed only in case, even if git ignores case', async () => {
  const place = await openProject();
  await commitFile(place.folder, 'Shop.txt', 'one');
  // Makes git treat “Shop.txt” and “shop.txt” as the same file, as it does by default on disks
  // that ignore case.
  await place.git('config', 'core.ignorecase', 'true');
  await rename(join(place.folder, 'Shop.txt'), join(place.folder, 'shop.txt'));
  expect(await COMMIT_METHODS['Commit changes']?.(place)).toMatchObject({ isDone: true });
  expect(await place.git('ls-files')).toBe('index.html\nreadme.md\nshop.txt');
});

it('a commit includes the files in a folder from which a nested git worktree was removed', async () => {
  const place = await openProject();
  const inner = join(place.folder, 'inner');
  await place.git('worktree', 'add', '-q', inner);
  await writeFile(join(place.folder, 'a.txt'), 'one');
  // Commits while the worktree still exists. Whatever keeps “inner” out of this commit must not
  // hide the ordinary folder that takes its place below.
  expect(await COMMIT_METHODS['Commit changes']?.(place)).toMatchObject({ isDone: true });
  await place.git('worktree', 'remove', inner);
  await mkdir(inner);
  for (const name of ['inner/b.txt', 'c.txt']) await writeFile(join(place.folder, name), 'one');
  expect(await COMMIT_METHODS['Commit changes']?.(place)).toMatchObject({ isDone: true });
  expect(await place.git('ls-files')).toBe('a.txt\nc.txt\nindex.html\ninner/b.txt\nreadme.md');
});
