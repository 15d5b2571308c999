/*
 * Runs the real git program against a started test service, to check pushes, clones, access rules,
 * certificates and the credentials of agent runtimes. Most tests share one service with an owner
 * and a guest; those that need certain files in the data folder before the start create their own.
 * Projects made with `open` are collected in `opened`, and their local folders are removed after
 * each test. The projects themselves stay in the shared service, so a test should rely only on
 * those it has created.
 */
import { createHash, randomBytes } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { get } from 'node:https';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { generate } from 'selfsigned';
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from 'vitest';
import { connectSimulatedAgentRuntime } from '../test-clients';
import { startTestService, type TestCaller, type TestService } from '../test-service';
import {
  addTestProjectMember,
  createHostedTestProject,
  type HostedProject,
} from './git-host-fixture';

let service: TestService;
let owner: TestCaller;
let guest: TestCaller;
const opened: HostedProject[] = [];

beforeAll(async () => {
  service = await startTestService();
  owner = await service.signIn('host');
  guest = await service.signIn('collaborator');
});
// `splice(0)` empties the list and returns what was in it, so a folder isn't removed again after
// the next test.
afterEach(() => Promise.all(opened.splice(0).map((project) => project.remove())));
afterAll(() => service.close());

async function open(name: string, more = {}) {
  const project = await createHostedTestProject(owner, name, more);
  opened.push(project);
  return project;
}

describe('Vostrel Git', () => {
  it('stores what git pushes, and returns it after a restart', async () => {
    const project = await open('kept');
    // Random bytes can't be compressed, so the push sends about 3 MB. That exceeds git's default
    // buffer of 1 MiB, which makes git send the request in chunks.
    await writeFile(join(project.work, 'large.bin'), randomBytes(3_000_000));
    const commit = await project.commit('notes.txt', 'first');
    const address = project.address(await project.mint());
    await project.git('push', address, 'main', `${commit}:refs/vostrel/checkpoints`);
    await service.restart();
    // The address still contains the port from before the restart, and git still expects the
    // earlier certificate, so the host has to keep both. The `ls-remote` below also reuses a token
    // that was issued before the restart.
    await project.git('clone', '--quiet', project.address(await project.mint()), '../copy');
    expect(await project.git('-C', '../copy', 'log', '--format=%H %s')).toBe(
      `${commit} Change notes.txt`,
    );
    expect(await project.git('ls-remote', address, 'refs/vostrel/*')).toContain(commit);
  });

  it('refuses pushes that delete or overwrite a project’s backups', async () => {
    const project = await open('protected');
    const address = project.address(await project.mint());
    const first = await project.commit('a.txt', 'first');
    await project.git('push', address, 'main', `${first}:refs/vostrel/checkpoints`);
    // Amending replaces the commit, so `main` no longer contains `first`. Forcing that onto a
    // branch is accepted, which shows that the refusals below concern the backups and not forced
    // pushes in general.
    await project.git('commit', '--quiet', '--amend', '--message', 'Other');
    await project.git('push', '--force', address, 'main');
    // The plus sign forces an overwrite. A refspec with nothing before the colon deletes the ref.
    for (const change of ['+main:refs/vostrel/checkpoints', ':refs/vostrel/checkpoints']) {
      await expect(project.git('push', address, change)).rejects.toThrow(
        'cannot be overwritten or deleted',
      );
    }
    // Without force, the push is rejected as usual: the new commit builds on the amended one, so
    // `first` isn't among its ancestors.
    await project.commit('a.txt', 'second');
    await expect(project.git('push', address, 'main:refs/vostrel/checkpoints')).rejects.toThrow(
      'non-fast-forward',
    );
    expect(await project.git('ls-remote', address, 'refs/vostrel/*')).toContain(first);
  });

  it('accepts pushes again after a power cut has left a lock file', async () => {
    const project = await open('cut');
    const address = project.address(await project.mint());
    await project.commit('a.txt', 'first');
    const heads = join(service.dataFolder, 'repositories', `${project.id}.git`, 'refs/heads');
    await mkdir(heads, { recursive: true });
    // Git creates `main.lock` while it updates the branch, and refuses another update as long as
    // the file exists. What the file contains doesn't matter.
    await writeFile(join(heads, 'main.lock'), '');
    await expect(project.git('push', address, 'main')).rejects.toThrow('main.lock');
    // The test doesn't delete the lock file itself. It repeats the push, each time with a new
    // token, until the service accepts it.
    await vi.waitFor(async () =>
      project.git('push', project.address(await project.mint()), 'main'),
    );
  });

  it('accepts a push from a shallow clone', async () => {
    const [source, project] = [await open('template'), await open('made-of-it')];
    for (const text of ['old', 'new']) await source.commit('a.txt', text);
    // With `--depth=1`, only the commit `new` is fetched and its parent `old` is missing. The host
    // has to accept a history that ends in a commit without its parent.
    await project.git('fetch', '--quiet', '--depth=1', `file://${source.work}`, 'main');
    await project.git('reset', '--quiet', '--hard', 'FETCH_HEAD');
    const address = project.address(await project.mint());
    await project.git('push', address, 'main');
    await project.commit('b.txt', 'more');
    await project.git('push', address, 'main');
    await project.git('clone', '--quiet', address, '../copy');
    // Both commits of the source have the title 'Change a.txt', so a third line would appear here
    // if the older one had been transferred.
    expect(await project.git('-C', '../copy', 'log', '--format=%s')).toBe(
      'Change b.txt\nChange a.txt',
    );
  });

  it('gives only the owner of a project access to its repository', async () => {
    const [project, other] = [await open('own'), await open('other')];
    // Nothing has been pushed yet, so `ls-remote` has no refs to list. What counts is whether the
    // command succeeds.
    const list = (token: string, from = project) => project.git('ls-remote', from.address(token));
    const token = await project.mint();
    expect(await list(token)).toBe('');
    // A valid token of another project is refused with 403, whereas an unknown token counts as a
    // failed login.
    await expect(list(token, other)).rejects.toThrow('403');
    await expect(list('invented')).rejects.toThrow('Authentication failed');
    const readOnly = await project.mint(owner, 'read');
    expect(await list(readOnly)).toBe('');
    await project.commit('a.txt', 'first');
    await expect(project.git('push', project.address(readOnly), 'main')).rejects.toThrow('403');
    // The token of the owner's session isn't a git token, so git can't log in with it.
    await expect(list(owner.token)).rejects.toThrow('Authentication failed');
    const unknown = {
      ...project,
      // Changes the third and fourth characters after `proj_`, for example `proj_ab12` to
      // `proj_abzz`. The folder `ab` in the path still fits, so only the ID is unknown.
      address: () => project.address(token).replace(/proj_(..)../, 'proj_$1zz'),
    };
    await expect(list(token, unknown)).rejects.toThrow(/Repository not found/i);

    const ask = async (who: TestCaller, project_id: string) => {
      const answer = await who.request('POST', '/forge/tokens', { project_id, scope: 'write' });
      const { error } = (await answer.json()) as { error?: { code: string } };
      return [answer.status, error?.code];
    };
    // Someone outside the project is told that it doesn't exist. Only a member learns that the
    // owner alone may get a token.
    expect(await ask(guest, project.id)).toEqual([404, 'project_not_found']);
    await addTestProjectMember(owner, guest, project.id);
    expect(await ask(guest, project.id)).toEqual([403, 'owner_only']);
    await owner.json('DELETE', `/projects/${project.id}`);
    // The token was issued before the project was deleted, and must not outlive it.
    await expect(list(token)).rejects.toThrow('Repository not found');
  });

  it('becomes available as soon as another program releases its port', async () => {
    const other = createServer();
    // Port 0 lets the operating system choose a free port, which this program then occupies. The
    // file `git-port` makes the service want the same one.
    await new Promise<void>((resolve) => other.listen(0, '127.0.0.1', resolve));
    const { port } = other.address() as AddressInfo;
    const late = await startTestService((folder) =>
      writeFileSync(join(folder, 'git-port'), String(port)),
    );
    const caller = await late.signIn('host');
    const readCustody = () => caller.json('GET', '/forge/custody');
    expect(await readCustody()).toMatchObject({ enabled: false, push_base_url: null });
    // Waits until the port is really released. The next request must then find the git host
    // available, without a restart of the service.
    await new Promise((resolve) => other.close(resolve));
    expect(await readCustody()).toMatchObject({
      enabled: true,
      push_base_url: `https://127.0.0.1:${port}`,
      handoff_required: false,
    });
    await late.close();
  });

  /** Creates a certificate with the given period of validity. */
  async function certificateOf(from: string, to: string): Promise<string> {
    const made = await generate([{ name: 'commonName', value: 'Vostrel' }], {
      keyType: 'ec',
      notBeforeDate: new Date(from),
      notAfterDate: new Date(to),
    });
    return JSON.stringify({ certificate: made.cert, key: made.private });
  }

  // The first content isn't JSON at all. The other two are well-formed certificates with a
  // matching key, so only their dates can rule them out.
  it.each([
    ['is damaged', async () => '\0'.repeat(800)],
    ['has expired', () => certificateOf('1970-01-01', '1999-12-31')],
    ['is not valid yet', () => certificateOf('2170-01-01', '2199-12-31')],
  ])('replaces a certificate that %s', async (_what, make) => {
    const old = await make();
    // The callback writes the file before the service starts, so the service finds it as if it had
    // been stored earlier.
    const restored = await startTestService((folder) => {
      mkdirSync(join(folder, 'repositories'));
      writeFileSync(join(folder, 'repositories', 'certificate.json'), old);
    });
    const project = await createHostedTestProject(await restored.signIn('host'), 'restored');
    // Git accepts only the certificate that the service reports, so this success shows that the
    // git server uses a valid replacement.
    expect(await project.git('ls-remote', project.address(await project.mint()))).toBe('');
    await project.remove();
    await restored.close();
  });

  it('refuses requests from web pages', async () => {
    const project = await open('pages');
    const token = await project.mint();
    const address = new URL(`${project.address(token)}/info/refs?service=git-upload-pack`);
    const statusWith = (headers: Record<string, string>) =>
      new Promise((resolve, reject) =>
        get(address, { ca: project.certificate, headers, servername: '' }, (answer) => {
          // The content isn't needed, but has to be read for the connection to be released.
          answer.resume();
          resolve(answer.statusCode);
        }).on('error', reject),
      );
    expect(await statusWith({})).toBe(200);
    // Browsers add `Origin` when a page sends a request to another site, which git doesn't do. A
    // foreign `Host` occurs when a domain name leads to this computer.
    expect(await statusWith({ Origin: 'https://example.com' })).toBe(403);
    expect(await statusWith({ Host: 'example.com' })).toBe(403);
  });

  it('becomes the host of projects that have no other git host', async () => {
    const provider = async ({ id }: { id: string }) =>
      (await owner.json<{ source_provider: string | null }>('GET', `/projects/${id}`))
        .source_provider;
    const imported = await open('imported', { project_origin: 'imported' });
    expect(await provider(imported)).toBeNull();
    const address = imported.address(await imported.mint());
    // Requesting a token is what makes Vostrel Git the host of an imported project. Before that,
    // its provider was null.
    expect(await provider(imported)).toBe('vostrel');
    await imported.git('checkout', '--quiet', '-b', 'master');
    await imported.commit('old.txt', 'old');
    await imported.git('push', address, 'master');
    await imported.git('clone', '--quiet', address, '../copy');
    // The clone checks out `master` by itself only if the hosted repository names it as its
    // default branch, although the fixture starts with `main`.
    expect(await imported.git('-C', '../copy', 'branch')).toBe('* master');
    // A project with the origin `new` has the provider from the beginning, without a token being
    // requested.
    expect(await provider(await open('new'))).toBe('vostrel');
    const linked = await open('linked', { source_provider: 'github' });
    await expect(linked.mint()).rejects.toThrow('forge_token_project_is_linked');
  });

  it('issues git credentials only to an agent runtime that is connected', async () => {
    const project = await open('session');
    await project.mint();
    // The simulated runtimes are given only the digest of the proof, whereas requests send the
    // proof itself.
    const digest = createHash('sha256').update('proof').digest('hex');
    const ask = async (who: TestCaller, phase: string, proof = 'proof') => {
      const answer = await who.request(
        'POST',
        '/agents/sidecar/runtimes/repository-session',
        { target: { kind: 'project', project_id: project.id }, phase, credential_kind: 'git' },
        { 'X-Vostrel-Runtime-Token': proof },
      );
      // biome-ignore lint/suspicious/noExplicitAny: each test checks the response itself
      return (await answer.json()) as any;
    };
    const refusal = (code: string) => ({ detail: { code } });
    // The proof is the right one, but no runtime is connected yet.
    expect(await ask(owner, 'prepare')).toMatchObject(refusal('AUTHENTICATION_REQUIRED'));
    const runtimes = [
      await connectSimulatedAgentRuntime(service.address, owner.token, 'runtime', [], digest),
      await connectSimulatedAgentRuntime(service.address, guest.token, 'runtime', [], digest),
    ];
    expect(await ask(owner, 'prepare', 'other')).toMatchObject(refusal('AUTHENTICATION_REQUIRED'));
    // The guest's runtime is connected with a matching proof, but the guest isn't a member of the
    // project yet.
    expect(await ask(guest, 'credential')).toMatchObject(refusal('ACCESS_DENIED'));
    const { repository_context } = await ask(owner, 'prepare');
    expect(repository_context).toMatchObject({ role: 'host', repositoryId: project.id });
    const { username, password } = await ask(owner, 'credential');
    // `prepare` returns the address and `credential` the login, so git needs the results of both
    // phases.
    const address = new URL(repository_context.canonical_url);
    Object.assign(address, { username, password });
    expect(await project.git('ls-remote', address.href)).toBe('');

    await addTestProjectMember(owner, guest, project.id);
    // As a member, the guest gets a credential that is enough to list pull requests, while the
    // repository itself still answers with 403.
    const { password: token } = await ask(guest, 'credential');
    expect((await project.askWithToken(token, { action: 'list' })).status).toBe(200);
    await expect(project.git('ls-remote', project.address(token))).rejects.toThrow('403');
    for (const runtime of runtimes) runtime.close();
  });
});
