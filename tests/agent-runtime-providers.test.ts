/*
 * Runs complete turns of the agent runtime against simulated model providers, with a real project
 * folder under git. The hooks start the providers first, because the runtime gets the environment
 * that their `start` returns, and then each test configures keys, submits a prompt and waits for
 * the end of the turn. Tests check three places: the requests that the providers got, the reports
 * that the service got, and the files in the project. Provider keys must reach the provider but
 * appear in nothing that the runtime reports.
 */
import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdtemp, readFile, realpath, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import { SimulatedCloudService, StartedRuntime } from './agent-runtime-fixture';
import { eventually } from './eventually';
import { type ModelStep, SimulatedProviders } from './simulated-providers';

const KEY = 'sk-a-provider-key-that-nobody-may-see';

/** The responses of the model in most tests: it reads a file, changes it, checks the change and answers. */
const STEPS: ModelStep[] = [
  { text: 'I look.', calls: [{ name: 'read_file', arguments: { file_path: 'greeting.txt' } }] },
  {
    text: 'I change.',
    calls: [
      {
        name: 'edit_file',
        arguments: { file_path: 'greeting.txt', old_text: 'Hello', new_text: 'Welcome' },
      },
    ],
  },
  {
    text: 'I check.',
    calls: [{ name: 'project_shell', arguments: { command: 'git diff --stat' } }],
  },
  { text: 'The greeting is friendlier now.' },
];

/**
 * The providers look into this variable at each request, so a test can assign other steps after
 * the hook has run.
 */
let steps: ModelStep[];
let providers: SimulatedProviders;
let service: SimulatedCloudService;
let runtime: StartedRuntime;
let project: string;

beforeEach(async () => {
  project = await realpath(await mkdtemp(join(tmpdir(), 'agent-project-')));
  await writeFile(join(project, 'greeting.txt'), 'Hello, you.\n');
  // The identity is given with each command, so that the commit works on computers where git has
  // no user configured.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@localhost', ...args], {
      cwd: project,
    });
  git('init', '-q');
  git('add', '.');
  // The project needs a first commit, as `git diff --stat` shows the agent's change in comparison
  // to it.
  git('commit', '-q', '-m', 'Start');
  steps = STEPS;
  // Requests are counted from 1, so request 1 gets `steps[0]`. Requests beyond the last step get
  // an empty response.
  providers = new SimulatedProviders((_request, n) => steps[n - 1] ?? {});
  service = new SimulatedCloudService();
  await service.start();
  service.conversations.set('c1', { folder: project });
  runtime = await StartedRuntime.start(await providers.start());
});
afterEach(async () => {
  // The runtime stops first, while its service and providers are still there, and the project is
  // removed once nothing works in it any more.
  await runtime.stop();
  await service.stop();
  providers.stop();
  await removeFolderWithRetries(project);
});

/**
 * Collects the places where a key could leak: the messages to the service, the events for the
 * desktop, and the output of the process.
 */
function everythingTold(): string {
  return service.traffic + JSON.stringify(runtime.events) + runtime.log;
}

describe.each(['anthropic', 'openai', 'openrouter'])('an agent with a key for %s', (provider) => {
  // `a_model` is an ID that the service's `credentials` response translates. The providers must
  // receive the name `some-model` instead.
  const modelSelection = { provider, model_id: 'a_model', effort: 'high' };

  it('reads, changes and checks a file, and then answers', async () => {
    await runtime.configure(service, { paths: [project], providerSecrets: { [provider]: KEY } });
    await runtime.submit('c1', 'm1', 'Make the greeting friendlier.', { modelSelection });
    const report = await service.waitForTurnEnd('m1');
    expect(report).toMatchObject({ status: 'completed', error: null });
    expect(await readFile(join(project, 'greeting.txt'), 'utf8')).toBe('Welcome, you.\n');
    expect(report.units.map(({ data }) => data)).toMatchObject([
      { kind: 'assistant_trace' },
      { kind: 'markdown', scope: 'final', data: { content: 'The greeting is friendlier now.' } },
      {
        kind: 'diff',
        data: { file_diffs: [{ path: 'greeting.txt', additions: 1, deletions: 1 }] },
      },
    ]);
    expect(JSON.stringify(report.units[0])).toContain('I change.');

    // One request for each step. A tool's result is part of the request after its call, so the
    // file's text is in the second one and the output of `git diff` in the fourth.
    expect(providers.requests).toHaveLength(4);
    // Providers expect the key in different headers, so the test searches all of them.
    expect(JSON.stringify(providers.requests[0]?.headers)).toContain(KEY);
    expect(JSON.parse(providers.requests[0]?.body ?? '')).toMatchObject({ model: 'some-model' });
    expect(providers.requests[1]?.body).toContain('Hello, you.');
    expect(providers.requests[3]?.body).toContain('1 file changed');
    // Anthropic's requests have three cache markers: at the end of the instructions, of the previous request and of
    // this request.
    const marks = providers.requests[3]?.body.match(/"cache_control"/g) ?? [];
    expect(marks).toHaveLength(provider === 'anthropic' ? 3 : 0);
    expect(service.events.map(({ type }) => type)).toContain('context.usage');
    expect(everythingTold()).not.toContain(KEY);
  });

  it('reports a rejected key as invalid without revealing it', async () => {
    // The provider repeats the key in its error message, so the runtime has to remove it before it
    // reports or logs the error.
    providers.refusal = {
      status: 401,
      body: { type: 'error', error: { type: 'authentication_error', message: `Bad key ${KEY}` } },
    };
    await runtime.configure(service, { paths: [project], providerSecrets: { [provider]: KEY } });
    await runtime.submit('c1', 'm1', 'Hello', { modelSelection });
    const report = await service.waitForTurnEnd('m1');
    expect(report).toMatchObject({
      status: 'failed',
      error: { code: 'provider_credentials_invalid', retryable: true },
    });
    expect(everythingTold()).not.toContain(KEY);
    // The check of a key reports a rejection as a normal answer and not as a failed call, and that
    // answer must not repeat the key either.
    const validated = await runtime.call('validateProviderCredential', { provider, apiKey: KEY });
    expect(validated).toMatchObject({ status: 'invalid', isValid: false });
    expect(JSON.stringify(validated)).not.toContain(KEY);
  });
});

it('a running agent switches to a new API key, and stops once the key is removed', async () => {
  // Makes the agent's shell command wait for a file. The next request to the model cannot happen
  // before the test creates that file, which gives the test time to change the keys in the middle
  // of a turn.
  const waitFor = (file: string): ModelStep => ({
    calls: [
      {
        name: 'project_shell',
        arguments: { command: `until test -e ${file}; do sleep 0.1; done` },
      },
    ],
  });
  steps = [waitFor('replaced'), waitFor('removed'), { text: 'I go on.' }];
  const modelSelection = { provider: 'anthropic', model_id: 'a_model' };
  const configure = (credentialVersion: number, providerSecrets: Record<string, string>) =>
    runtime.configure(service, { paths: [project], credentialVersion, providerSecrets });
  const asked = (count: number) => eventually(() => expect(providers.requests).toHaveLength(count));

  await configure(1, { anthropic: KEY });
  await runtime.submit('c1', 'm1', 'Go on for hours.', { modelSelection });
  // The first request must have gone out with the old key before the key is replaced, or the test
  // would not show a switch within a running turn.
  await asked(1);
  await configure(2, { anthropic: 'sk-another-key' });
  await writeFile(join(project, 'replaced'), '');
  await asked(2);
  expect(providers.requests[1]?.headers['x-api-key']).toBe('sk-another-key');
  // The key is removed before the second file lets the agent continue. The third step is then
  // never requested, and the number of requests stays at 2.
  await configure(3, {});
  await writeFile(join(project, 'removed'), '');
  const { error } = await service.waitForTurnEnd('m1');
  expect(error).toMatchObject({ code: 'provider_credentials_missing', retryable: true });
  expect(providers.requests).toHaveLength(2);
});

it('the model receives the attachments and quotes of a prompt', async () => {
  const create = { width: 9, height: 9, channels: 3 as const, background: 'red' };
  const picture = await sharp({ create }).png().toBuffer();
  service.conversations.set('c1', {
    folder: project,
    attachments: [
      {
        attachment_id: 'att_1',
        filename: 'a.csv',
        mime_type: 'text/csv',
        content: Buffer.from('x,y'),
      },
      { attachment_id: 'att_2', filename: 'b.png', mime_type: 'image/png', content: picture },
    ],
  });
  await runtime.configure(service, { paths: [project], providerSecrets: { anthropic: KEY } });
  const modelSelection = { provider: 'anthropic', model_id: 'a_model' };
  // The field `attachmentFilenames` takes attachment IDs here. The service does not know
  // `att_gone`, and the turn must go on and tell the model so.
  await runtime.submit('c1', 'm1', '', {
    modelSelection,
    attachmentFilenames: ['att_1', 'att_2', 'att_gone'],
    contextPills: [
      { kind: 'selected_text', client_context_id: 'p1', text: 'the selected words' },
      {
        kind: 'selected_text',
        client_context_id: 'p2',
        text: 'a changed line',
        source_kind: 'assistant_diff',
        source_block_id: 'm0:diff:3:src/shop.ts',
      },
    ],
  });
  await service.waitForTurnEnd('m1');
  const { messages } = JSON.parse(providers.requests[0]?.body ?? '');
  const content = JSON.stringify(messages[0].content);
  expect(content).toContain('the selected words');
  // The quote comes from a diff, and the path that the model is told is the last part of
  // `source_block_id`.
  expect(messages[0].content[0].text).toContain('the changes to "src/shop.ts":\na changed line');
  // `content` is JSON text, in which a line break is written as a backslash and an `n`.
  expect(content).toContain('a.csv:\\nx,y');
  expect(content).toContain(picture.toString('base64'));
  expect(content).toContain('att_gone is not available');
  await runtime.submit('c1', 'm2', 'What was in the picture?', { modelSelection });
  await service.waitForTurnEnd('m2');
  // The service starts the second turn with an empty history, so the picture does not come from
  // that message, and yet the model must still receive it.
  expect(providers.requests.at(-1)?.body).toContain(picture.toString('base64'));
});

it('a commit message is drafted by the selected model, or from the names of the changed files if none is selected', async () => {
  await runtime.configure(service, { paths: [project], providerSecrets: { openai: KEY } });
  const changes = { changedFiles: ['src/a.ts', 'b.ts'], diff: '-a\n+b' };
  // Without a model ID, the request has no `modelSelection` at all.
  const draft = (modelId: string, provider = 'openai') =>
    runtime.call('generateCommitDraft', {
      ...changes,
      modelSelection: modelId ? { provider, modelId } : undefined,
    });
  // The draft is the text of the first step, and the tool call in that step is not carried out.
  expect(await draft('a_model')).toEqual({ message: 'I look.' });
  expect(providers.requests[0]?.body).toContain('src/a.ts');
  // The message names the first file without its folder and counts the others: two files give
  // `a.ts` and 1 more.
  expect(await draft('')).toEqual({ message: 'Update a.ts and 1 more file' });
  // While there is a key for another provider, selecting a provider without one is an error and
  // does not fall back to the file names.
  await expect(draft('a_model', 'anthropic')).rejects.toMatchObject({
    details: 'draft_model_unavailable',
  });
  // Must come before the service stops, because `configure` waits for the connection to it. With
  // no key at all, a selected model leads to the draft from file names.
  await runtime.configure(service, { paths: [project] });
  await service.stop();
  expect(await draft('a_model')).toEqual({ message: 'Update a.ts and 1 more file' });
});

it('a prompt for a model without an API key fails, even if another provider has a key', async () => {
  await runtime.configure(service, {
    paths: [project],
    providerSecrets: { openai: KEY },
    machineState: { claude: { provider: 'claude', detected: true, valid: true } },
  });
  const modelSelection = { provider: 'anthropic', model_id: 'a_model' };
  await runtime.submit('c1', 'm1', 'write a.txt: never', { modelSelection });
  const { error } = await service.waitForTurnEnd('m1');
  expect(error?.code).toBe('provider_credentials_missing');
  // The sign-in from `machineState` does not replace a key. It just adds an explanation to the
  // error message.
  expect(error?.message).toMatch(
    /^Missing Anthropic API key\..*signed in to Claude Code on this computer, but Vostrel cannot use this sign-in/,
  );
  // The turn must fail before any model gets the prompt, so the file that the prompt names does
  // not exist and the provider that has a key was not asked instead.
  expect(existsSync(join(project, 'a.txt'))).toBe(false);
  expect(providers.requests).toEqual([]);
});
