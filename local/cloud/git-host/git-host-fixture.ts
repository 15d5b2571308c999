/*
 * Gives tests a project in Vostrel Git together with a temporary folder, a local repository and
 * functions that act on them. Setting it up reads the address and certificate of the git host,
 * registers the project and then runs `git init`. No token is created up front: a test calls
 * `mint`, passes the result to `address`, and hands that to `git`. The test must call `remove`
 * when it is done, because nothing here deletes the folder otherwise.
 */
import { execFile } from 'node:child_process';
import { mkdtemp, writeFile } from 'node:fs/promises';
import { request } from 'node:https';
import { devNull, tmpdir } from 'node:os';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { promisify } from 'node:util';
import { removeFolderWithRetries } from '../../../base/node/remove-folder-fixture';
import { createTestCheckout, type TestCaller } from '../test-service';

const run = promisify(execFile);

interface Place {
  enabled: boolean;
  push_base_url: string;
  certificate: string;
}

/** Invites the collaborator to a project, and accepts the invitation. */
export async function addTestProjectMember(
  owner: TestCaller,
  member: TestCaller,
  projectId: string,
) {
  await owner.json('POST', `/projects/${projectId}/members`, {
    email: 'collaborator@vostrel.localhost',
  });
  // Accepts just the first invitation in the list, so the member should have no other open ones.
  const [invitation] = await member.json<{ invitation_id: string }[]>(
    'GET',
    '/projects/invitations/notifications',
  );
  await member.json('POST', `/projects/invitations/${invitation?.invitation_id}/accept`);
}

/** Creates a project in Vostrel Git, and a local repository that can push to it. */
export async function createHostedTestProject(
  caller: TestCaller,
  name: string,
  projectFields = {},
) {
  const folder = await mkdtemp(join(tmpdir(), 'hosted-'));
  const { push_base_url, certificate } = await caller.json<Place>('GET', '/forge/custody');
  // Git takes the certificate from a file, so it is written to one for `GIT_SSL_CAINFO` below.
  const trusted = join(folder, 'certificate.pem');
  await writeFile(trusted, certificate);
  const { id } = await caller.json<{ id: string }>('POST', '/projects', {
    name,
    project_origin: 'new',
    checkout: createTestCheckout('laptop', name),
    ...projectFields,
  });
  const work = join(folder, 'work');

  const mint = async (who = caller, scope = 'write') =>
    (await who.json<{ token: string }>('POST', '/forge/tokens', { project_id: id, scope })).token;

  const git = async (...args: string[]) => {
    // The environment is built from scratch, so that the git settings of whoever runs the tests
    // can't change the results. `LC_ALL` keeps git's messages in English, because tests compare
    // them. Without `GIT_TERMINAL_PROMPT`, a refused login could wait for input instead of
    // failing.
    const { stdout } = await run('git', args, {
      cwd: work,
      env: {
        PATH: process.env.PATH,
        HOME: folder,
        LC_ALL: 'C',
        GIT_CONFIG_NOSYSTEM: '1',
        GIT_CONFIG_GLOBAL: devNull,
        GIT_TERMINAL_PROMPT: '0',
        GIT_SSL_CAINFO: trusted,
        // Saves time: git would otherwise read all certificates of the operating system for each command.
        GIT_SSL_CAPATH: folder,
        GIT_AUTHOR_NAME: 'Ann',
        GIT_AUTHOR_EMAIL: 'ann@example.com',
        GIT_COMMITTER_NAME: 'Ann',
        GIT_COMMITTER_EMAIL: 'ann@example.com',
      },
    });
    return stdout.trim();
  };
  // Calls `run` directly, because `git` starts in the folder `work`, which exists only after this
  // command.
  await run('git', ['init', '--quiet', '--initial-branch=main', work]);

  return {
    id,
    folder,
    work,
    mint,
    git,
    origin: push_base_url,
    certificate,
    // For the ID `proj_ab12`, `slice(5, 7)` skips the five characters of `proj_`, which gives the
    // path `/ab/proj_ab12.git`. The token is the password of the user `x-access-token`.
    address: (token: string) =>
      `${push_base_url.replace('//', `//x-access-token:${token}@`)}/${id.slice(5, 7)}/${id}.git`,
    /** Commits one file on the current branch. */
    async commit(file: string, text: string): Promise<string> {
      await writeFile(join(work, file), text);
      // Adds the whole folder, so files that a test has written itself end up in the same commit.
      await git('add', '--all');
      await git('commit', '--quiet', '--message', `Change ${file}`);
      return git('rev-parse', 'HEAD');
    },
    /** Sends a request about pull requests with a git token, like an agent. */
    askWithToken: (token: string, action: object) =>
      new Promise<{ status: number; body: unknown }>((resolve, reject) => {
        const address = `${push_base_url}/${id.slice(5, 7)}/${id}/pull-requests`;
        const options = {
          method: 'POST',
          ca: certificate,
          auth: `x-access-token:${token}`,
        };
        request(address, options, async (answer) => {
          resolve({ status: answer.statusCode ?? 0, body: await json(answer) });
        })
          .on('error', reject)
          .end(JSON.stringify(action));
      }),
    // Sends the request through the cloud service with the caller's own session, and returns the
    // status too, so that tests can check refusals.
    async ask(who: TestCaller, action: object) {
      const answer = await who.request('POST', '/forge/pull-requests', {
        project_id: id,
        ...action,
      });
      // biome-ignore lint/suspicious/noExplicitAny: each test checks the response itself
      return { status: answer.status, body: (await answer.json()) as any };
    },
    remove: () => removeFolderWithRetries(folder),
  };
}

export type HostedProject = Awaited<ReturnType<typeof createHostedTestProject>>;
