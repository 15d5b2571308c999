/*
 * Tests the environment variables of published apps from end to end: small apps are committed,
 * published and then requested over HTTP, and their answers show which values their processes
 * received. The tests share one running service, so each opens projects of its own. A deployment
 * that lacks a value waits until `give` supplies it, whereas `save` changes the values of an app
 * that has already been live. `save` must name the version on which the change is based, and
 * `inventory` reports that version.
 */
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { eventually } from '../../../tests/eventually';
import { addTestProjectMember } from '../git-host/git-host-fixture';
import { createTestCheckout } from '../test-service';
import { type Run, requestLikeBrowser, startTestPublishingService } from './deployment-fixture';

const { service, host, stranger, open, close } = await startTestPublishingService();
afterAll(close);

/**
 * Returns the files of an app that shows its environment variables and how often it was started. Its build prints the
 * value of GREETING_KEY.
 */
const createGreeter = (example = 'GREETING_KEY=\nWORDS=Hello\n') => ({
  '.env.example': example,
  'package.json': JSON.stringify({
    scripts: {
      build: 'echo "key=$GREETING_KEY, $(printf %s "$GREETING_KEY" | sed s/%/%25/)"',
      start: 'node server.js',
    },
  }),
  'server.js': `const { GREETING_KEY, WORDS, DATA_DIR, PORT, HOST } = process.env;
  if (GREETING_KEY === 'wrong') throw new Error('Error: refused ' + GREETING_KEY);
  require('node:fs').appendFileSync(DATA_DIR + '/starts', 'x');
  const starts = require('node:fs').readFileSync(DATA_DIR + '/starts', 'utf8').length;
  require('node:http').createServer((request, response) =>
    response.end([GREETING_KEY, WORDS, starts].join(' '))).listen(PORT, HOST);`,
});

/**
 * The verified version belongs to values that have proved themselves in a live deployment or were
 * saved while the app was offline. The candidate is a higher version that hasn't gone live, or
 * null.
 */
const inventory = (project_id: string) =>
  host.json<{
    verified_version: number;
    unverified_candidate_version: number | null;
    modules: { variables: { name: string; configured: boolean; source: string }[] }[];
  }>('GET', `/deployments/environment?project_id=${project_id}`);
/**
 * `base_version` lets the service refuse a change that is based on outdated values. Names that the
 * app doesn't declare must also be passed in `added`, or the request is refused.
 */
const save = (project_id: string, base_version: number, values: object, ...added: string[]) =>
  host.request('PUT', '/deployments/environment', {
    project_id,
    base_version,
    values,
    additions: added.map((name) => ({ service: 'app', name })),
  });
/**
 * Returns the raw response, because several tests expect a refusal.
 */
const give = (run: Run, values: object) =>
  host.request('POST', `/deployments/${run.id}/environment-input`, { values });
/**
 * Requires GREETING_KEY to be the sole missing name, so this helper suits apps that lack exactly
 * this value.
 */
const waiting = (project: { list(): Promise<Run[]> }, run: Run) =>
  eventually(async () => {
    const deployment = (await project.list()).find(({ id }) => id === run.id);
    expect(deployment?.input_names).toEqual(['GREETING_KEY']);
  });

it('a deployment that waits for environment variables doesn’t delay the deployments of other projects', async () => {
  const shop = await open('Shop');
  const run = await shop.publish(shop.commit(createGreeter()));
  await waiting(shop, run);
  // This deployment goes live while the first one is still waiting. The restart afterwards checks
  // that the waiting state is kept on disk and not just in memory.
  const other = await open('Other');
  await other.until(await other.publish(other.commit({ 'index.html': 'Here' })), 'live');
  await service.restart();
  await waiting(shop, run);

  expect(
    (await stranger.request('POST', `/deployments/${run.id}/environment-input`, {})).status,
  ).toBe(422);
  // The deployment didn't ask for OTHER, so the value is refused and the deployment goes on
  // waiting.
  expect((await give(run, { OTHER: 'x' })).status).toBe(422);
  // The accent, the space and the percent sign make this value hard to redact. The build prints it
  // once as it is and once with “%” turned into “%25”, and neither form may reach the log.
  const secret = 'sésame 100%';
  const answer = await give(run, { GREETING_KEY: secret });
  expect(await answer.text()).not.toContain('sésame');
  const live = await shop.until(run, 'live');
  // WORDS comes from the default in .env.example, and 1 is the number of starts that the server
  // has counted in its data folder.
  expect((await requestLikeBrowser(String(live.cloud_run_uri))).text).toBe(`${secret} Hello 1`);
  expect(live.runner_output).toContain('key=[REDACTED]');
  // Searches for a plain ASCII part that both printed forms contain, so a leak is found even if
  // the accented letter was changed.
  expect(live.runner_output).not.toMatch(/same 100/);
  const { modules, verified_version } = await inventory(shop.id);
  expect(verified_version).toBe(1);
  expect(modules[0]?.variables.map(({ name, configured }) => [name, configured])).toEqual([
    ['GREETING_KEY', true],
    ['WORDS', true],
    ['DATA_DIR', true],
  ]);
  // The prefix also covers the files that SQLite keeps next to the database, where a value could
  // remain in plain text.
  for (const file of readdirSync(service.dataFolder).filter((name) =>
    name.startsWith('cloud.db'),
  )) {
    expect(readFileSync(join(service.dataFolder, file)).includes('same 100')).toBe(false);
  }
});

it('a new version of a live app is deployed only after the user has replaced placeholder values of environment variables', async () => {
  const shop = await open('Placeholder');
  const { cloud_run_uri, id } = await shop.until(
    await shop.publish(shop.commit(createGreeter('GREETING_KEY=one\n'))),
    'live',
  );
  const placeholder = 'GREETING_KEY=your-key-here\n';
  // Changes the file of the version that is already live, so that the running app depends on a
  // placeholder without a new deployment.
  writeFileSync(join(service.dataFolder, 'deployments', id, '.env.example'), placeholder);
  await service.restart();
  // The two spaces are intended: WORDS isn't declared here, and `join` turns an undefined value
  // into empty text. The 2 shows that the restart started the app a second time.
  expect((await requestLikeBrowser(String(cloud_run_uri))).text).toBe('your-key-here  2');
  const { modules } = await inventory(shop.id);
  // The old version keeps running with the placeholder, but the inventory counts the variable as
  // missing. A new commit with the same file must therefore wait.
  expect(modules[0]?.variables[0]).toMatchObject({ name: 'GREETING_KEY', configured: false });
  await waiting(shop, await shop.publish(shop.commit(createGreeter(placeholder))));
});

// SvelteKit and Hugo need the whole address, whereas Angular needs the bare host name, without
// scheme and port.
it.each([
  ['@sveltejs/adapter-node', 'ORIGIN', /^http:.*localhost:\d+$/],
  ['@angular/ssr', 'NG_ALLOWED_HOSTS', /^[\w-]+\.localhost$/],
  ['hugo', 'HUGO_BASEURL', /^http:.*localhost:\d+$/],
])(
  'a published app that uses %s automatically receives the app’s web address in the environment variable %s',
  async (name, variable, form) => {
    const shop = await open('Kit');
    // The package is a local workspace that carries the framework's name, so the real framework
    // isn't needed. Hugo is recognized by the build script instead, where “:” is a shell command
    // that does nothing with the name after it.
    const root = {
      workspaces: ['adapter', 'apps/*'],
      scripts: { build: `: ${name}`, start: 'node server.js' },
    };
    const run = await shop.publish(
      shop.commit({
        '.env.example': `${variable}=\n`,
        'adapter/package.json': JSON.stringify({ name, version: '1.0.0' }),
        'apps/web/package.json': JSON.stringify({ name: 'web', devDependencies: { [name]: '*' } }),
        'package.json': JSON.stringify(root),
        'server.js': `require('node:http').createServer((_, answer) => answer.end(process.env.${variable}))
        .listen(process.env.PORT);`,
      }),
    );
    // The variable is declared without a value, which would normally make the deployment wait.
    // Going live without input shows that the service filled it in.
    const { cloud_run_uri } = await shop.until(run, 'live');
    const { text } = await requestLikeBrowser(String(cloud_run_uri));
    expect(text).toMatch(form);
    // Holds for both forms, because the host name is also part of the address.
    expect(cloud_run_uri).toContain(text);
  },
);

it('if .env.example contains the URL of the development server, the published app receives its public URL instead', async () => {
  const shop = await open('Signed in');
  // Port 4100 appears in PORT and 4200 in the dev script. MODEL_URL has the port of some other
  // local program and must stay as it is, and so must MAIL, whose scheme is neither HTTP nor
  // WebSocket.
  const defaults = {
    APP_URL: 'http://localhost:3000/auth/callback?from=mail',
    ORIGINS: 'http://127.0.0.1:4100,ws://localhost:4200',
    MODEL_URL: 'http://localhost:11434',
    MAIL: 'smtp://localhost:3000',
  };
  const lines = Object.entries(defaults).map(([name, value]) => `${name}=${value}\n`);
  const commit = shop.commit({
    '.env.example': `PORT=4100\n${lines.join('')}`,
    'package.json': JSON.stringify({
      scripts: { dev: 'next dev -p 4200', start: 'node server.js' },
    }),
    'server.js': `const { APP_URL, ORIGINS, MODEL_URL, MAIL, PORT } = process.env;
      require('node:http').createServer((_, answer) =>
        answer.end(JSON.stringify({ APP_URL, ORIGINS, MODEL_URL, MAIL }))).listen(PORT);`,
  });
  const { cloud_run_uri } = await shop.until(await shop.publish(commit), 'live');
  const url = String(cloud_run_uri);
  expect(JSON.parse((await requestLikeBrowser(url)).text)).toEqual({
    ...defaults,
    APP_URL: `${url}/auth/callback?from=mail`,
    ORIGINS: `${url},${url.replace('http', 'ws')}`,
  });
});

it('changed environment variables apply only after a successful deployment, and one of two simultaneous changes is refused', async () => {
  const shop = await open('Values');
  const run = await shop.publish(shop.commit(createGreeter()));
  await waiting(shop, run);
  await give(run, { GREETING_KEY: 'one' });
  const url = String((await shop.until(run, 'live')).cloud_run_uri);
  const seen = async () => (await requestLikeBrowser(url)).text;

  // Either request may win, so the statuses are sorted before they are compared. Both contain the
  // value that makes the server throw at startup, so the accepted deployment fails in either case.
  const both = await Promise.all([
    save(shop.id, 1, { GREETING_KEY: 'wrong', WORDS: 'Hi' }),
    save(shop.id, 1, { GREETING_KEY: 'wrong', WORDS: 'Bye' }),
  ]);
  expect(both.map(({ status }) => status).sort()).toEqual([200, 409]);
  const [taken] = both.filter(({ status }) => status === 200);
  const { deployment } = (await (taken as Response).json()) as { deployment: Run };
  const failed = await shop.until(deployment, 'failed');
  // The server's error message quotes the value, so this checks that startup errors are redacted
  // as well.
  expect(`${failed.error}${failed.runner_output}`).not.toContain('wrong');
  // The earlier version still answers. The count stays at 1, because the failing server throws
  // before it writes to the counter file.
  expect(await seen()).toBe('one Hello 1');
  expect(await inventory(shop.id)).toMatchObject({
    verified_version: 1,
    unverified_candidate_version: 2,
  });

  // MORE is refused because it is neither declared nor listed as an addition. PORT is refused even
  // as an addition.
  expect((await save(shop.id, 1, { MORE: 'x' })).status).toBe(422);
  expect((await save(shop.id, 1, { PORT: '1' }, 'PORT')).status).toBe(422);
  // Still based on version 1, since the failed version 2 was never verified. Its number isn't used
  // again, so this change becomes version 3.
  const corrected = { GREETING_KEY: 'two', WORDS: 'Bye', MORE: 'x' };
  const saved = await save(shop.id, 1, corrected, 'MORE').then(
    (answer) => answer.json() as Promise<{ deployment: Run }>,
  );
  await shop.until(saved.deployment, 'live');
  expect(await seen()).toBe('two Bye 2');
  expect((await save(shop.id, 1, { WORDS: 'Late' })).status).toBe(409);
  expect(await inventory(shop.id)).toMatchObject({
    verified_version: 3,
    unverified_candidate_version: null,
  });

  const { modules } = await inventory(shop.id);
  await host.json('POST', `/deployments/${saved.deployment.id}/undeploy`);
  // Taking the app offline must not change which variables are listed or which of them have a
  // value.
  expect((await inventory(shop.id)).modules).toEqual(modules);
  // Saves a new value while the app is offline. This must not publish the app again.
  const kept = await save(shop.id, 3, { GREETING_KEY: 'new' });
  // No deployment is started, yet the save counts as version 4 at once. That is why the next save,
  // still based on version 3, is refused.
  expect([kept.status, await kept.json()]).toMatchObject([200, { deployment: null }]);
  expect((await save(shop.id, 3, { GREETING_KEY: 'late' })).status).toBe(409);
  expect(await inventory(shop.id)).toMatchObject({ verified_version: 4 });
  expect((await requestLikeBrowser(url)).status).toBe(404);
  await shop.until(await shop.publish(shop.commit({ ...createGreeter(), 'new.txt': '' })), 'live');
  // The saved “Bye” wins over the default “Hello” in .env.example. The count continues at 3,
  // because the app's versions share one data folder, which also outlasts the time offline.
  expect(await seen()).toBe('new Bye 3');
  const appData = join(service.dataFolder, 'app-data', shop.id);
  expect(existsSync(appData)).toBe(true);
  await host.json('DELETE', `/projects/${shop.id}`);
  await eventually(() => expect(existsSync(appData)).toBe(false));
});

it('adding a missing environment variable retries the failed deployment that requires it', async () => {
  const shop = await open('Added values');
  // The server throws at the first missing name, so a single failure reveals one variable. Without
  // a .env.example, the service can't know these names before the app starts.
  const needs = (words: string, ...names: string[]) => ({
    'package.json': JSON.stringify({ scripts: { start: 'node server.js' } }),
    'server.js': `const { env } = process;
      for (const name of ${JSON.stringify(names)}) {
        if (!env[name]) throw new Error('The environment variable ' + name + ' is missing');
      }
      require('node:http').createServer((request, response) =>
        response.end('${words} ' + env.MAIL_KEY)).listen(env.PORT, env.HOST);`,
  });
  const live = await shop.until(await shop.publish(shop.commit(needs('Old'))), 'live');
  const seen = async () => (await requestLikeBrowser(String(live.cloud_run_uri))).text;
  // Reads the version anew for every change, because a successful deployment raises it and a
  // failed one doesn't.
  const add = async (name: string) => {
    const { verified_version } = await inventory(shop.id);
    const answer = await save(shop.id, verified_version, { [name]: 'given' }, name);
    return ((await answer.json()) as { deployment: Run }).deployment;
  };

  const newest = await shop.publish(shop.commit(needs('New', 'MAIL_KEY', 'BANK_KEY')));
  expect((await shop.until(newest, 'failed')).error).toContain('MAIL_KEY');
  // The error now names BANK_KEY, so the retry did receive MAIL_KEY, and that value survives the
  // failure for the next attempt.
  expect((await shop.until(await add('MAIL_KEY'), 'failed')).error).toContain('BANK_KEY');
  expect(await seen()).toBe('Old undefined');
  await shop.until(await add('BANK_KEY'), 'live');
  expect(await seen()).toBe('New given');

  await shop.until(await shop.publish(shop.commit(needs('Newer', 'SHOP_KEY'))), 'failed');
  // OTHER_KEY isn't what the failed commit lacks. The deployment that goes live still answers
  // “New”, and the newer commit appears once SHOP_KEY has been added.
  await shop.until(await add('OTHER_KEY'), 'live');
  expect(await seen()).toBe('New given');
  await shop.until(await add('SHOP_KEY'), 'live');
  expect(await seen()).toBe('Newer given');
});

it('environment variables that were saved with a failed deployment take effect with the next successful deployment', async () => {
  const shop = await open('Failed build');
  // Lies in the .git folder, so it never becomes part of a commit. While it exists, the same files
  // fail to build; once it is removed, they build again.
  const obstacle = join(shop.folder, '.git', 'obstacle');
  const files = {
    'package.json': JSON.stringify({
      scripts: { build: `test ! -e ${obstacle}`, start: 'node server.js' },
    }),
    'server.js': `const { ADDED, MORE, PORT, HOST } = process.env;
      require('node:http').createServer((request, response) =>
        response.end(ADDED + ' ' + MORE)).listen(PORT, HOST);`,
  };
  const live = await shop.until(await shop.publish(shop.commit(files)), 'live');
  writeFileSync(obstacle, '');
  // Both saves are based on version 1, because the failed deployments verify nothing. The second
  // one must not lose the value that the first one stored.
  for (const name of ['ADDED', 'MORE']) {
    const answer = await save(shop.id, 1, { [name]: 'kept' }, name);
    const { deployment } = (await answer.json()) as { deployment: Run };
    expect((await shop.until(deployment, 'failed')).failure_stage).toBe('building');
  }
  await shop.until(await shop.publish(shop.commit(files)), 'failed');
  const url = String(live.cloud_run_uri);
  expect((await requestLikeBrowser(url)).text).toBe('undefined undefined');

  rmSync(obstacle);
  await shop.until(await shop.publish(shop.commit(files)), 'live');
  // Neither value was sent with this deployment, so both come from the saves whose builds failed.
  expect((await requestLikeBrowser(url)).text).toBe('kept kept');
});

it('during a deployment, a request that changes the environment variables again is refused', async () => {
  const shop = await open('Lost');
  const run = await shop.publish(shop.commit(createGreeter()));
  await waiting(shop, run);
  // Starts a build that takes long, so that other deployments have to wait.
  const other = await open('Long');
  // The loop keeps the build running until the gate file exists. `held` puts the real path in
  // place of “$GATE”, and returns a function that creates the file and so ends the build.
  const build = 'until [ -e "$GATE" ]; do sleep 0.1; done';
  const held = async (gate: string) => {
    const commit = other.commit({
      'index.html': '',
      'package.json': JSON.stringify({ scripts: { build: build.replace('$GATE', gate) } }),
    });
    // Waits for the “building” stage, so that the shop's deployment is certain to find the builder
    // occupied.
    await other.until(await other.publish(commit), 'building');
    return () => writeFileSync(gate, '');
  };
  const letInputGo = await held(join(other.folder, 'first'));
  // Sending the same value twice is accepted, so a client can repeat a request whose answer it
  // missed. A different value is refused, since the first one has already been taken.
  expect((await give(run, { GREETING_KEY: 'one' })).status).toBe(200);
  expect((await give(run, { GREETING_KEY: 'one' })).status).toBe(200);
  expect((await give(run, { GREETING_KEY: 'two' })).status).toBe(409);
  letInputGo();
  await shop.until(run, 'live');

  const letSaveGo = await held(join(other.folder, 'second'));
  const idOf = async (answer: Response) =>
    ((await answer.json()) as { deployment: Run }).deployment.id;
  const first = await idOf(await save(shop.id, 1, { MORE: 'x' }, 'MORE'));
  // A repeated save returns the deployment that the first one started instead of starting another.
  expect(await idOf(await save(shop.id, 1, { MORE: 'x' }, 'MORE'))).toBe(first);
  expect((await save(shop.id, 1, { WORDS: 'Late' })).status).toBe(409);
  letSaveGo();
  await shop.until({ id: first }, 'live');
});

it('the value of an environment variable is deleted when a new version of the app no longer declares the variable', async () => {
  const shop = await open('Keys');
  // With the sign “# ” the 60 variables are optional and don't count without a value. With an
  // empty sign they are required.
  const many = (sign: string) =>
    Array.from({ length: 60 }, (_, place) => `${sign}KEY_${place}=\n`).join('');
  const run = await shop.publish(shop.commit(createGreeter(`GREETING_KEY=\n${many('# ')}`)));
  await waiting(shop, run);
  // An environment variable can't contain a null character, so the value is refused. The error
  // message must not quote it.
  const quoted = await give(run, { GREETING_KEY: 'sesame\0' });
  expect([quoted.status, await quoted.text()]).toEqual([
    422,
    expect.not.stringContaining('sesame'),
  ]);
  await give(run, { GREETING_KEY: 'one' });
  await shop.until(run, 'live');
  // KEY_7 is declared as optional, so a value is enough. MORE isn't declared and has to be added
  // by name.
  const saved = await save(shop.id, 1, { KEY_7: 'seven', MORE: 'x' }, 'MORE').then(
    (answer) => answer.json() as Promise<{ deployment: Run }>,
  );
  await shop.until(saved.deployment, 'live');

  const crowded = await shop.publish(shop.commit(createGreeter(many(''))));
  // KEY_7 and MORE have values and the other 59 declared names are missing, which makes 61.
  // GREETING_KEY doesn't count, because this version no longer declares it.
  expect((await shop.until(crowded, 'failed')).error).toContain('would have 61');
  await shop.until(await shop.publish(shop.commit(createGreeter('KEY_7=\n'))), 'live');
  const { modules } = await inventory(shop.id);
  // MORE stays although .env.example doesn't mention it, because the user added it. GREETING_KEY
  // is gone.
  expect(modules[0]?.variables.map(({ name }) => name)).toEqual(['KEY_7', 'MORE', 'DATA_DIR']);
  // Declaring GREETING_KEY again makes the deployment wait, which shows that the former value
  // “one” was deleted and not merely hidden.
  await waiting(shop, await shop.publish(shop.commit(createGreeter('KEY_7=\nGREETING_KEY=\n'))));
});

it('project members see the address of an app, but only the owner can publish or configure it', async () => {
  const shop = await open('Shared');
  await addTestProjectMember(host, stranger, shop.id);
  const live = await shop.until(await shop.publish(shop.commit({ 'index.html': 'Own' })), 'live');
  const asking = await shop.publish(shop.commit(createGreeter()));
  await waiting(shop, asking);

  const other = await open('Another project');
  const foreign = other.commit({ 'index.html': 'Foreign' });
  // The member registers a checkout of this project that points to another repository. The foreign
  // commit therefore exists there, and the refusals below can't be explained by a commit that
  // nobody has.
  const checkout = { ...createTestCheckout('laptop', 'other'), local_path: other.folder };
  await stranger.json('POST', `/chat/conversations/project-checkouts/${shop.id}`, { checkout });
  const project = { project_id: shop.id };
  const values = { NODE_OPTIONS: '--import=x', GREETING_KEY: 'x' };
  const attacks: [string, string, object][] = [
    ['POST', '/deployments', { ...project, expected_sha: foreign }],
    ['POST', '/deployments', { ...project, expected_sha: foreign, source_provider: 'vostrel' }],
    ['PUT', '/deployments/environment', { ...project, base_version: 1, values }],
    ['POST', `/deployments/${asking.id}/environment-input`, { values }],
    ['POST', `/deployments/${asking.id}/cancel`, {}],
    ['POST', `/deployments/${live.id}/undeploy`, {}],
  ];
  for (const [method, path, body] of attacks) {
    const { status } = await stranger.request(method, path, body);
    // The message names the request, since a bare status wouldn't tell which one in the loop
    // failed.
    expect(status, `${method} ${path}`).toBe(403);
  }
  const seen = await stranger.json<{ runs: Run[] }>('GET', `/deployments?project_id=${shop.id}`);
  // The member may read the list, newest first. It also shows that the refused requests neither
  // added a run nor took the live one offline.
  expect(seen.runs).toMatchObject([{ id: asking.id }, { id: live.id, deployed: true }]);
  expect((await requestLikeBrowser(String(live.cloud_run_uri))).text).toBe('Own');
});

it('a new deployment cancels an earlier one that is waiting for environment variables', async () => {
  const shop = await open('Agent');
  const run = await shop.publish(shop.commit(createGreeter()));
  await waiting(shop, run);
  // The “#” makes the variable optional, so this version goes live without input while the earlier
  // one is still waiting.
  const next = await shop.publish(shop.commit(createGreeter('# GREETING_KEY=\n')));
  await shop.until(next, 'live');
  await shop.until(run, 'cancelled');
  const names = { project_id: shop.id, names: ['MAIL_KEY'] };
  // The answer is 404 and not 403, because the stranger isn't a member of this project.
  expect((await stranger.request('POST', '/deployments/environment/names', names)).status).toBe(
    404,
  );
  // Adds a name without a value, so the variable is listed as not configured.
  await host.json('POST', '/deployments/environment/names', names);
  const { modules } = await inventory(shop.id);
  expect(modules[0]?.variables).toContainEqual({
    name: 'MAIL_KEY',
    required: false,
    source: 'user',
    configured: false,
  });
  // The two published versions are the only runs, so adding a name doesn't start a deployment.
  expect(await shop.list()).toHaveLength(2);
});
