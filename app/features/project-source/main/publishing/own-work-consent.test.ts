/*
 * Checks that a user's private commits and files reach a Git host only after the user agrees,
 * whichever action sends them. Each case builds a project full of marked private content, opens a
 * chat worktree from it, and runs one sending method with growing consent. The methods are adapted
 * to one signature and report a common outcome, so the same steps cover them all. What was really
 * sent is then read from the host's repository itself, by searching its objects for the markers.
 */
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it as test, vi } from 'vitest';
import {
  HostActionActorRole,
  HostActionRequest,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { runGitCommand } from '../../../../../base/node/git';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { isFolder } from '../../../../../base/node/is-folder';
import type { TestCaller } from '../../../../../local/cloud/test-service';
import { type GitHub, isGhInstalled } from '../../../../../tests/github/github';
import type { ConversationRecord } from '../../contract/conversation-record';
import type { GitOperation, UserFilesDecision } from '../../contract/git-actions';
import { createGitHubCommands } from '../custody/github/github-commands';
import { DeploymentToolAdapter } from '../deployments/deployment-tool';
import {
  publishCurrentWorkspace,
  tryCreatePublishPlan,
} from '../deployments/publish-current-workspace';
import { isPublishedToGitHub } from '../deployments/published-project';
import { repositorySyncIpcError } from '../github-sync/sync-failure';
import { MissingConsentError, syncGithubRepository } from '../github-sync/sync-github-repository';
import { HostOperationRouter } from '../host-actions/host-operation-router';
import { createHostOperationServices } from '../host-actions/host-services-fixture';
import { commitFile, makeRepository } from '../project-fixture';
import { createGitHubPullRequestService } from '../pull-requests/github/github-pull-requests';
import { createPullRequestService } from '../pull-requests/pull-requests';
import { runGitActionForProject } from '../workspace/actions/run-git-action';
import { startGitHubAndCloudTestServers } from './github-and-cloud-fixture';

/**
 * Without the gh command-line tool, the cases are skipped instead of failing.
 */
const it = test.runIf(isGhInstalled);

let github: GitHub;
let owner: TestCaller;
let home: string;
let desk: Awaited<ReturnType<typeof startGitHubAndCloudTestServers>>;
let count = 0;
const commands = createGitHubCommands({ commandCredential: async () => ({ token: null }) });

beforeAll(async () => {
  desk = await startGitHubAndCloudTestServers(commands);
  ({ github, owner, home } = desk);
  await mkdir(join(home, '.config/git'), { recursive: true });
  // Git reads this file as the user's global ignore rules. It keeps ignored.md out of the
  // untracked files without a .gitignore in the project.
  await writeFile(join(home, '.config/git/ignore'), 'ignored.md\n');
  // Git permits only the listed protocols: file for the local submodule and the bare repository,
  // https for the GitHub addresses.
  vi.stubEnv('GIT_ALLOW_PROTOCOL', 'file:https');
});
afterAll(() => desk.close());

/** Whether the user has agreed to push their own commits and files. */
interface Consent {
  sendsOwnCommits?: boolean;
  ownFiles?: UserFilesDecision;
}

/**
 * What a sending method reports: whether it finished, the message it gave, and the user's files it
 * asked about. The list is absent if no question about files was raised.
 */
interface Outcome {
  isDone: boolean;
  said: string;
  asked?: string[];
}

/**
 * The same text is written to moved.md in the project and elsewhere.md in the chat, so only the
 * content connects the two. The marker search stops at the space and reports it as “moved”.
 */
const MOVED = 'private-moved thoughts of nobody else';

type HostKind = 'GitHub' | 'GitHub without the repository' | 'another host';

async function openChat(kind: HostKind) {
  // The cases run concurrently. The counter is raised and read before the first await, so two
  // chats can't get the same folder or repository name.
  count += 1;
  const name = `shop-${count}`;
  const [project, library] = [join(home, name), join(home, `${name}-library`)];
  const git = (...args: string[]) => runGit(args, project);
  for (const folder of [project, library]) {
    await mkdir(folder);
    await makeRepository(folder);
  }
  await commitFile(project, 'index.html', 'Shop');
  await git('submodule', '--quiet', 'add', library, 'lib');
  await git('commit', '-qm', 'Library');
  const elsewhere = join(home, `${name}.git`);
  if (kind === 'another host') await runGit(['init', '-q', '--bare', elsewhere], home);
  if (kind === 'GitHub') await github.createRepository(`ada/${name}`);
  const isOnGitHub = kind !== 'another host';
  if (kind !== 'GitHub without the repository') {
    const url = isOnGitHub ? `https://github.com/ada/${name}.git` : elsewhere;
    await git('remote', 'add', 'origin', url);
    await git('push', '-q', 'origin', 'main');
  }
  const write = (thing: string) => writeFile(join(project, `${thing}.md`), `private-${thing}`);
  // These two commits come after the push, so the host doesn't have them yet. The chat is opened
  // while both are on main.
  for (const thing of ['committed', 'key'])
    await commitFile(project, `${thing}.md`, `private-${thing}`);
  for (const thing of ['ignored', 'untracked', 'staged', 'reworked']) await write(thing);
  await writeFile(join(project, 'moved.md'), MOVED);
  await writeFile(join(project, '.env.development'), 'private-secret');
  await git('add', 'staged.md', '.env.development');
  // This creates a library commit that exists only in the user's checkout. The next line adds a
  // file that isn't even committed there, and its marker “half” must not be sent by any method.
  await commitFile(join(project, 'lib'), 'own.md', 'Own');
  await writeFile(join(project, 'lib/half.md'), 'private-half');
  const ofSubmodule = await git('-C', 'lib', 'rev-parse', 'HEAD');

  const { id } = await owner.json<{ id: string }>('POST', '/projects', {
    name,
    ...(isOnGitHub && { source_provider: 'github' }),
    checkout: {
      device_id: 'desk',
      local_path: project,
      realpath_key: `path:${project}`,
      git_remote_fingerprint: 'r',
      git_root_fingerprint: project,
      checkout_kind: 'primary',
    },
  });
  let stored: ConversationRecord = {
    id: 'c',
    project_id: id,
    host_runtime: { workspace_path: project },
    metadata: {},
  };
  // The services and the writing options share this set, and the roots are read from it on each
  // call. A folder that is added later, such as the chat's worktree, is therefore allowed at once.
  const registered = new Set([project]);
  const writing = {
    getAllowedProjectRoots: () => [...registered],
    generateCommitDraft: async () => ({ message: 'Drafted' }),
    generatePullRequestDraft: async () => ({ title: 'A change', body: 'For the shop.' }),
  };
  const onGitHub = createGitHubPullRequestService({ commands, writing });
  const services = createHostOperationServices({
    allowedFolders: registered,
    read: () => stored,
    write: (next) => {
      // The record must be replaced here, because the path of the chat's worktree is read from it
      // after the worktree has been created.
      stored = next;
    },
    pullRequests: createPullRequestService({ vostrel: onGitHub, github: onGitHub }),
  });
  services.isSent = async () => true;
  const askHost = vi.fn(async (_question: { target: string }) => false);
  const router = new HostOperationRouter(services, askHost);
  const run = async (operationName: string, payload = {}, isMember = false) => {
    const role = isMember ? HostActionActorRole.COLLABORATOR : HostActionActorRole.HOST;
    const request = {
      ...HostActionRequest.fromPartial({ actionId: 'a', conversationId: 'c', operationName }),
      payload,
      actorUserId: isMember ? 'colin' : 'ada',
      actorRole: role,
    };
    const refusal = await router.admit(request, new AbortController().signal);
    // An operation that is refused on admission isn't executed. Refusals and execution errors are
    // both flattened into success: false with an error message, so callers can treat them alike.
    const { outcome } = refusal ?? (await router.execute(request));
    const failure = outcome?.$case === 'error' ? outcome.error.message : '';
    const result = outcome?.$case === 'result' ? (outcome.result as Record<string, unknown>) : {};
    return { ...result, ...(failure && { success: false, error: failure }) };
  };
  await run('project.ensure_coding_worktree');
  const chat = stored.metadata?.git?.resolved_project_path ?? '';
  // Removes the key.md commit from the user's main after the chat was created. The soft reset
  // leaves the file staged, so the next command deletes it. The chat's branch still contains the
  // commit.
  await git('reset', '-q', '--soft', 'HEAD^');
  await git('rm', '-q', '-f', 'key.md');
  await writeFile(join(chat, 'work.txt'), 'done');
  // From here on the chat mixes the agent's work with the user's. work.txt is entirely new,
  // reworked.md is an edited user file that still has its marker, and moved.md gets another name.
  await writeFile(join(chat, 'reworked.md'), '# private-reworked');
  await rm(join(chat, 'moved.md'));
  await writeFile(join(chat, 'elsewhere.md'), MOVED);

  const repository = isOnGitHub ? github.pathOf(`ada/${name}`) : elsewhere;
  return {
    name,
    id,
    project,
    chat,
    run,
    askHost,
    services,
    /** Returns which of the test's secret strings have ended up in the git host's repository. */
    async listLeaked(): Promise<string[]> {
      // If the project was never sent to GitHub, there may be no repository yet, and so nothing in
      // it.
      if (!isFolder(repository)) return [];
      // Reads every object in the repository, including those that no branch reaches, so content
      // that was pushed and later dropped is found as well.
      const everything = ['--git-dir=.', 'cat-file', '--batch-all-objects', '--batch'];
      const { code, stdout } = await runGitCommand(everything, repository, { encoding: 'latin1' });
      expect(code).toBe(0);
      const found = [...stdout.matchAll(/private-(\w+)/g)].map(([, thing]) => thing ?? '');
      // A Git tree stores a submodule's commit as raw bytes, not as hexadecimal text. Both the
      // output and the hash are decoded as latin1, which maps each byte to one character, so the
      // bytes can be searched for as a string.
      const pointer = Buffer.from(ofSubmodule, 'hex').toString('latin1');
      return [...new Set([...found, ...(stdout.includes(pointer) ? ['submodule'] : [])])].sort();
    },
  };
}

type Chat = Awaited<ReturnType<typeof openChat>>;
type SendingMethod = (chat: Chat, consent: Consent) => Promise<Outcome>;

const action =
  (operation: GitOperation): SendingMethod =>
  async ({ chat, services }, consent) => {
    const result = await runGitActionForProject(
      {
        operation,
        projectPath: chat,
        expectedBranch: null,
        baseBranch: 'main',
        conversationId: null,
        conversationTitle: null,
        latestUserText: null,
        modelSelection: null,
        isSent: async () => true,
        ...consent,
      },
      services,
    );
    return result.success
      ? { isDone: true, said: result.message }
      : { isDone: false, said: result.error, asked: result.ownFiles };
  };

const byMember =
  (operation: GitOperation): SendingMethod =>
  async ({ askHost, name, run }, consent) => {
    // A member can't agree on the user's behalf, so the host is asked instead. The host accepts
    // only if the consent covers files. With sendsOwnCommits alone the answer is no, but the
    // question still shows which files it named.
    askHost.mockResolvedValue(Boolean(consent.ownFiles));
    const bound = { sourceStorageProvider: 'github', authorizedRepository: `ada/${name}` };
    const result: Record<string, unknown> = await run('git.action', { operation, ...bound }, true);
    const named = askHost.mock.lastCall?.[0].target.split('\n');
    // The question mixes prose with file names. Only lines made of word characters and dots are
    // kept, such as “lib” or “staged.md”; a line with spaces is dropped.
    const asked = named?.filter((line) => /^[\w.]+$/.test(line));
    return { isDone: result.success === true, said: String(result.error ?? ''), asked };
  };

const SENDING_METHODS: Record<string, SendingMethod> = {
  'Commit and push': action('push'),
  'Create pull request': action('create-pr'),
  "a member's “Commit and push”": byMember('push'),
  "a member's “Create pull request”": byMember('create-pr'),
  'Sync GitHub': ({ chat, name }, consent) =>
    syncGithubRepository(chat, {
      commands,
      knownRepository: null,
      repositoryName: name,
      assertCurrent() {},
      draftMessage: async () => 'Drafted',
      ...consent,
    }).then(
      () => ({ isDone: true, said: '' }),
      (error) => ({
        isDone: false,
        said: repositorySyncIpcError(error).error,
        asked: error instanceof MissingConsentError ? error.question.ownFiles : undefined,
      }),
    ),
  async Publish(place, consent) {
    const options = desk.publisherOptions([place.chat, place.project]);
    // Without consent for files, only the plan is created and nothing is published, so this
    // outcome is not done even if the plan succeeds. The plan's commits and files stand in for the
    // question to the user.
    if (!consent.ownFiles) {
      const isSent = (path: string) => isPublishedToGitHub(place.id, path, options);
      const outlook = await tryCreatePublishPlan(place.chat, 'main', { ...options, isSent });
      if (!outlook.success) return { isDone: false, said: outlook.error };
      const { changes, takesAlong } = outlook;
      const said = takesAlong?.subjects.join(', ') ?? '';
      // work.txt is the agent's own file, so it isn't among the files that need the user's
      // consent.
      return { isDone: false, said, asked: changes?.names.filter((name) => name !== 'work.txt') };
    }
    const request = { projectId: place.id, projectPath: place.chat };
    const result = await publishCurrentWorkspace(request, options);
    return { isDone: result.success, said: result.success ? '' : result.error };
  },
  // Takes no consent, because the tool call has no place for it. The test therefore expects it to
  // fail both before and after the removed commit is dropped.
  async "the agent's publish"(place) {
    const options = desk.publisherOptions([place.chat, place.project]);
    const agent = new DeploymentToolAdapter({
      getConversation: async () => ({ id: 'c', project_id: place.id }),
      isSentToGitHub: (projectId, path) => isPublishedToGitHub(projectId, path, options),
      publish: (request, signal) => publishCurrentWorkspace(request, options, signal),
    });
    const params = { $case: 'publishCurrentWorkspace', publishCurrentWorkspace: {} };
    const { signal } = new AbortController();
    const context = { projectPath: place.chat, conversationId: 'c', signal } as never;
    const result = await agent.execute({ toolCallId: 't', params } as never, context);
    const { success, errorMessage } = Object(result?.outcome).publishCurrentWorkspace;
    return { isDone: success, said: errorMessage };
  },
};

const BY_AGENT = "the agent's publish";
const PUSH_METHODS = ['Commit and push', "a member's “Commit and push”"];
const METHODS_WITHOUT_REMOTE = ['Sync GitHub', 'Publish', BY_AGENT];
/**
 * Pairs each method with the hosts it is tested on. All seven run against GitHub, three also
 * without an existing repository, and the two push methods also against another host, which makes
 * 12 cases.
 */
const ALL: [HostKind, string, SendingMethod][] = Object.entries(SENDING_METHODS).flatMap(
  ([name, road]) => [
    ['GitHub', name, road] as [HostKind, string, SendingMethod],
    ...(METHODS_WITHOUT_REMOTE.includes(name)
      ? [['GitHub without the repository', name, road] as [HostKind, string, SendingMethod]]
      : []),
    ...(PUSH_METHODS.includes(name)
      ? [['another host', name, road] as [HostKind, string, SendingMethod]]
      : []),
  ],
);

/**
 * The user's files that must be asked about, in sorted order. elsewhere.md counts because its
 * content is the user's, and lib because of the unpublished commit. ignored.md, .env.development
 * and work.txt must not appear.
 */
const OWN = ['elsewhere.md', 'lib', 'reworked.md', 'staged.md', 'untracked.md'];

describe.concurrent("the user's private work", () => {
  it.each(ALL)(
    "is pushed only with the user's consent (destination: %s, action: “%s”)",
    async (kind, name, take) => {
      const place = await openChat(kind);
      const takesAll = { sendsOwnCommits: true, ownFiles: { names: OWN, takesAlong: true } };
      let rebase = '';
      // Even full consent must not send a commit that the user has removed from main, so both
      // rounds expect the same refusal.
      for (const consent of [{}, takesAll]) {
        const { isDone, said } = await take(place, consent);
        const [, ...found] =
          /Nothing was pushed\. You removed these commits from your main, but this chat still has them: “(.+?)”.* (git rebase --onto .+)$/.exec(
            said,
          ) ?? [];
        // The message is compared with itself, which can't fail, but it makes a failed comparison
        // show what the method actually said.
        expect([isDone, said, found[0]]).toEqual([false, said, 'key.md']);
        rebase = found[1] ?? '';
      }
      expect(await place.listLeaked()).toEqual([]);

      // Follows the advice from the message to drop the key.md commit. The leading “git” is cut
      // off, because runGit takes only the arguments.
      await runGit(rebase.split(' ').slice(1), place.chat);
      await runGit(['reset', '-q', '--soft', 'HEAD^'], place.chat);
      // Commits the content of committed.md again under a new hash and subject. The user's work
      // must still be recognized although the commit is no longer the one on main.
      await runGit(['commit', '-qm', 'Anew'], place.chat);
      const first = await take(place, {});
      expect(first).toMatchObject({ isDone: false, said: expect.stringMatching(/committed|host/) });
      if (name === BY_AGENT) {
        expect(await place.listLeaked()).toEqual([]);
        return;
      }
      // Agreeing to the commits doesn't cover the uncommitted files. The method must stop again,
      // and this time name them.
      const { asked = [] } = await take(place, { sendsOwnCommits: true });
      expect(asked.sort()).toEqual(OWN);
      expect(await place.listLeaked()).toEqual([]);
      const excluded = () => readFile(join(place.project, '.git/info/exclude'), 'utf8');
      expect(await excluded()).not.toContain('.env');

      expect(await take(place, takesAll)).toMatchObject({ isDone: true });
      // The markers “key”, “ignored”, “secret” and “half” are missing on purpose: full consent
      // covers neither a removed commit, ignored files, new .env files nor uncommitted files
      // inside the submodule.
      const sent = ['committed', 'moved', 'reworked', 'staged', 'submodule', 'untracked'];
      expect(await place.listLeaked()).toEqual(sent);
      // The chat is a worktree of the project, so both use this exclude file. The .env file is now
      // ignored, yet the next check shows that it is still staged in the user's own checkout.
      expect(await excluded()).toContain('.env.development');
      const staged = await runGit(['diff', '--cached', '--name-only'], place.project);
      expect(staged.split('\n')).toContain('.env.development');
    },
  );

  it.each(Object.entries(SENDING_METHODS))(
    'reaches GitHub by “%s” only if the user agrees, even if the agent has committed it',
    async (name, take) => {
      const place = await openChat('GitHub');
      const git = (...args: string[]) => runGit(args, place.chat);
      // Puts everything since the last push into a single commit by the agent, so the user's files
      // are no longer uncommitted. key.md is removed first, since its commit would block sending
      // for another reason.
      await git('reset', '-q', '--soft', 'origin/main');
      await git('rm', '-qf', 'key.md');
      await git('add', '-A', '--', ':!.env.development');
      await git('commit', '-qm', 'All');
      expect(await take(place, {})).toMatchObject({ isDone: false });
      expect(await place.listLeaked()).toEqual([]);
      if (name === BY_AGENT) return;
      // The list of names is empty because the user's files are already part of the commit.
      // Agreeing to send the commits is what releases them here.
      const consent = { sendsOwnCommits: true, ownFiles: { names: [], takesAlong: true } };
      expect(await take(place, consent)).toMatchObject({ isDone: true });
      const sent = ['committed', 'moved', 'reworked', 'staged', 'submodule', 'untracked'];
      expect(await place.listLeaked()).toEqual(sent);
    },
  );
});
