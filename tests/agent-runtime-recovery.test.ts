/*
 * Runs the agent runtime as a separate process against a simulated cloud service and scripted
 * model providers, and checks that turns survive stops, provider faults, restarts, shutdowns and
 * SIGKILL. `beforeEach` only prepares the folders and the cloud service; a test then calls `start`
 * with its script, which starts the providers first and then a runtime that talks to them. The
 * service, the providers and the state folder outlive a runtime, so a later `startRuntime` yields
 * a new process that meets the same data. Results are read from the reports at the service, the
 * request bodies at the providers, and the files that shell commands leave in the project.
 */
import { access, mkdtemp, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import { USER_LEFT_ERROR } from '../local/runtime-link';
import { SimulatedCloudService, StartedRuntime } from './agent-runtime-fixture';
import { eventually } from './eventually';
import {
  type ModelStep,
  type Script,
  SimulatedProviders,
  type StepFault,
} from './simulated-providers';

const KEY = 'sk-a-provider-key-that-nobody-may-see';

let service: SimulatedCloudService;
let project: string;
let state: string;
let providers: SimulatedProviders;
/**
 * Environment variables that lead the runtime to the simulated providers. They are kept so that a
 * runtime started later in the same test gets them too.
 */
let addresses: Record<string, string>;
let runtime: StartedRuntime;

beforeEach(async () => {
  project = await realpath(await mkdtemp(join(tmpdir(), 'agent-project-')));
  state = await realpath(await mkdtemp(join(tmpdir(), 'agent-state-')));
  service = new SimulatedCloudService();
  await service.start();
  service.conversations.set('c1', { folder: project });
});
// Stops the runtime first, so that it no longer uses the service, the providers or the folders
// when they go away. This relies on the test having called `start`, since only that assigns
// `providers`.
afterEach(async () => {
  await runtime.stop();
  await service.stop();
  providers.stop();
  await Promise.all([project, state].map((folder) => removeFolderWithRetries(folder)));
});

/**
 * Replaces `runtime` without stopping the earlier one, so a test that restarts has to stop that
 * one first. `environment` is spread last and therefore wins over the other variables. A restart
 * without an argument drops the overrides of the first start.
 */
async function startRuntime(environment: Record<string, string> = {}): Promise<void> {
  // The `state` folder stays the same throughout a test, so a second runtime can find what the
  // first one has stored.
  runtime = await StartedRuntime.start({
    ...addresses,
    VOSTREL_USER_DATA_PATH: state,
    ...environment,
  });
  const providerSecrets = { anthropic: KEY, openai: KEY, openrouter: KEY };
  await runtime.configure(service, { paths: [project], providerSecrets });
}

async function start(script: Script, environment?: Record<string, string>): Promise<void> {
  providers = new SimulatedProviders(script);
  // The providers have to be started before the runtime, because their addresses are part of its
  // environment.
  addresses = await providers.start();
  await startRuntime(environment);
}

/**
 * Resolves when the prompt is accepted, not when it is answered. Tests wait for the end of the
 * turn with `service.waitForTurnEnd` and the same command ID.
 */
const ask = (commandId: string, message: string, provider = 'anthropic', conversationId = 'c1') =>
  runtime.submit(conversationId, commandId, message, {
    modelSelection: { provider, model_id: 'a_model' },
  });

const runs = (command: string): ModelStep => ({
  text: `I run ${command}.`,
  calls: [{ name: 'project_shell', arguments: { command } }],
});
/**
 * Appends instead of overwriting, so a command that runs twice leaves two equal lines.
 */
const writes = (line: string) => runs(`echo ${line} >> log.txt`);
/**
 * A missing file counts as empty. Since `''.split('\n')` is `['']`, the result then has one empty
 * element, not none.
 */
const written = async (name = 'log.txt') =>
  (await readFile(join(project, name), 'utf8').catch(() => '')).trim().split('\n');

describe('an agent that continues after an interruption knows its earlier steps', () => {
  // Each row holds the end of the test's name, the second step of the script, and a function that
  // interrupts turn m1 during that step. The function returns when m1 has ended or a new runtime
  // is ready for m2.
  it.each([
    [
      'the user stopped it',
      runs('touch begun; sleep 60'),
      async () => {
        // The file shows that the shell command is running, so the interruption hits a tool call
        // in progress and not the model request before it.
        await eventually(() => access(join(project, 'begun')));
        await runtime.call('cancelConversation', { conversationId: 'c1', targetCommandId: '' });
        await service.waitForTurnEnd('m1');
      },
    ],
    [
      'its provider returned an error',
      { fault: { status: 400, message: 'No such luck.' } },
      async () => {
        // This status 400 ends the turn, unlike the one about the thinking block in the retry test
        // below, after which the runtime sends another request.
        const { error } = await service.waitForTurnEnd('m1');
        expect(error?.message).toContain('“No such luck.”');
      },
    ],
    [
      'the agent runtime was restarted',
      runs('touch begun; sleep 60'),
      async () => {
        await eventually(() => access(join(project, 'begun')));
        // Stops the process without `shutDown`, and makes no claim about how m1 ends. What counts
        // is that the next runtime knows its steps.
        await runtime.stop();
        await startRuntime();
      },
    ],
    [
      'the application was closed',
      runs('touch begun; sleep 60'),
      async () => {
        await eventually(() => access(join(project, 'begun')));
        await runtime.shutDown();
        // No new runtime exists yet, so this final report has to come from the one that is
        // shutting down. It must not leave a step displayed as running.
        const { error, units } = await service.waitForTurnEnd('m1');
        expect(error?.code).toBe('actor_user_left');
        expect(JSON.stringify(units)).not.toContain('"running"');
        await runtime.stop();
        await startRuntime();
      },
    ],
  ] satisfies [string, ModelStep, () => Promise<void>][])('if %s', async (_, second, end) => {
    // A list answers one request after the other: m1 uses the first two steps, and m2 gets
    // “Done.”.
    await start([writes('one'), second, { text: 'Done.' }]);
    await ask('m1', 'Write the log.');
    await end();
    await ask('m2', 'Go on');
    expect((await service.waitForTurnEnd('m2')).status).toBe('completed');
    // The last request belongs to m2, so its messages show what the model is told about the time
    // before the interruption: the prompt, the command and the command's result.
    const { messages } = JSON.parse(providers.requests.at(-1)?.body ?? '');
    const told = JSON.stringify(messages);
    expect(told).toContain('Write the log.');
    expect(told).toContain('echo one >> log.txt');
    expect(told).toContain('Exit code 0.');
    expect(JSON.stringify(messages.at(-1))).toContain('Go on');
    expect(await written()).toEqual(['one']);
  });
});

describe('quitting the application', () => {
  it('marks a turn as completed if the agent has already given its final answer', async () => {
    // Random numbers make practically every line differ between the old and the new version of a
    // file. With 12 files of 1500 lines, the turn replaces 18,000 lines, which gives the runtime a
    // large diff to deal with.
    const text = () => Array.from({ length: 1500 }, () => Math.random()).join('\n');
    const files = Array.from({ length: 12 }, (_, place) => `${place}.txt`);
    await Promise.all(files.map((name) => writeFile(join(project, name), text())));
    // Builds one step that calls the same tool for all 12 files. `more` is called for each file,
    // so each one gets its own content.
    const eachFile = (name: string, more: () => object = () => ({})) => ({
      calls: files.map((file_path) => ({ name, arguments: { file_path, ...more() } })),
    });
    await start([
      eachFile('read_file'),
      eachFile('write_file', () => ({ content: text() })),
      { text: 'All is done.' },
    ]);
    await ask('m1', 'Write them anew.');
    // Waits until the final answer has been reported, but not until the turn has ended. The
    // shutdown can therefore fall between the two, and must not turn a finished turn into a failed
    // one.
    await eventually(() => {
      const told = JSON.stringify(service.reports.at(-1)?.units);
      expect(told).toContain('All is done.');
      expect(told).not.toContain('"running"');
    });
    await runtime.shutDown();
    expect(await service.waitForTurnEnd('m1')).toMatchObject({ status: 'completed', error: null });
  });

  it('stops a turn that waits for a permission, and leaves queued prompts for the next start', async () => {
    service.conversations.set('c1', { folder: project, permissionMode: 'ask_first' });
    await start([writes('one'), { text: 'Then not.' }]);
    await ask('m1', 'Write the log.');
    const { requestId } = await runtime.event('sidecar.permission_request');
    // The reason `app_shutdown` distinguishes this from a refusal by the user. The model must not
    // be asked to go on after it, so “Then not.” is never requested and the number of requests
    // stays at one.
    await runtime.call('respondPermission', {
      requestId: String(requestId),
      allowed: false,
      reason: 'app_shutdown',
      choiceId: '',
    });
    await ask('m2', 'Go on');
    await service.waitForDelivery();
    await runtime.shutDown();
    const { error, units } = await service.waitForTurnEnd('m1');
    expect(error).toEqual(USER_LEFT_ERROR);
    expect(JSON.stringify(units)).toContain('"summary":"stopped"');
    expect(providers.requests).toHaveLength(1);
    // No report may mention m2, because a reported turn would count as begun and not as still
    // waiting in the queue.
    expect(service.reports.filter(({ command_id }) => command_id === 'm2')).toEqual([]);
  });

  it('marks a turn as canceled if the user had already canceled it', async () => {
    // The command ignores SIGTERM and loops forever, so the shutdown can arrive while the
    // cancellation is still under way. The turn must keep the outcome `canceled` and not get the
    // error for a user who has left.
    await start([runs(`trap '' TERM; touch begun; while :; do sleep 0.1; done`)]);
    await ask('m1', 'Wait.');
    await eventually(() => access(join(project, 'begun')));
    await runtime.call('cancelConversation', { conversationId: 'c1', targetCommandId: '' });
    await runtime.shutDown();
    expect(await service.waitForTurnEnd('m1')).toMatchObject({ status: 'canceled', error: null });
  });
});

describe.each(['anthropic', 'openai', 'openrouter'])('a turn with provider %s', (provider) => {
  it('retries after each kind of failed response, without repeating any step', async () => {
    const faults: StepFault[] = [
      'cut',
      'short',
      'silence',
      { status: 429, headers: { 'retry-after': '1' } },
      { status: 503 },
      // Simulates that the provider rejects the model's earlier reasoning because the instructions or tools have
      // changed. The agent must continue without it.
      { status: 400, message: 'The thinking block is bound to a different conversation.' },
    ];
    const lines = faults.map((_, index) => `line${index}`);
    // Each fault yields two responses with the same command, the first with the fault and the
    // second without. Six faults make twelve responses, but only six commands may run.
    const steps = faults.flatMap((fault, index) => {
      const step = writes(`line${index}`);
      return [{ ...step, fault }, step];
    });
    await start([...steps, { text: 'All are written.' }], { VOSTREL_PROVIDER_SILENCE_MS: '5000' });
    await ask('m1', 'Write the lines.', provider);
    const report = await service.waitForTurnEnd('m1');
    expect(report).toMatchObject({ status: 'completed', error: null });
    expect(await written()).toEqual(lines);
    const shown = JSON.stringify(report.units);
    // The failed attempts carry the same text as the good ones. Six matches therefore mean that
    // whatever a failed attempt had already shown is taken back.
    expect(shown.match(/I run echo/g)).toHaveLength(lines.length);
    expect(shown.match(/"tool_call_id"/g)).toHaveLength(lines.length);
    // The notice belongs only to the time of waiting: the final report must not have it, but the
    // earlier reports searched next must.
    expect(shown).not.toContain('Trying again');
    const pauses = service.reports.flatMap(({ units }) =>
      units.flatMap(({ data }) =>
        data.status === 'paused' ? (data.data as { content: string }).content : [],
      ),
    );
    // Several reports can contain the same pause, so the set counts different texts. Six faults
    // lead to only four of them.
    expect(new Set(pauses).size).toBe(4);
    expect(pauses[0]).toMatch(/was interrupted\. Trying again in a second\.$/);
  });

  it('fails with a reason if the model gives no complete answer', async () => {
    // m1 uses the first step, m2 the second, m3 both empty texts, and m4 the refusal. An empty
    // answer is thus requested once more before the turn fails, which makes five requests for four
    // turns.
    await start([
      { text: 'The half of it', fault: 'length' },
      { fault: 'web-page' },
      { text: '' },
      { text: '' },
      { text: 'I had', fault: 'refusal' },
    ]);
    const ends = [];
    for (const id of ['m1', 'm2', 'm3', 'm4']) {
      await ask(id, 'Hello', provider);
      ends.push(await service.waitForTurnEnd(id));
    }
    expect(new Set(ends.map(({ status }) => status))).toEqual(new Set(['failed']));
    expect(ends.map(({ error }) => error?.message)).toEqual([
      expect.stringContaining('reached the length limit'),
      expect.stringContaining('got an answer that is not from'),
      expect.stringContaining('returned an empty answer'),
      expect.stringContaining('stopped it because of its content policy'),
    ]);
    expect(JSON.stringify(ends[0]?.units)).toContain('The half of it');
    expect(providers.requests).toHaveLength(5);
  });

  it("can read more files than fit into the model's context window", async () => {
    const names = Array.from({ length: 60 }, (_, index) => `file${index}.ts`);
    // A line has 52 characters, so a file has about 8,320, or 2,080 tokens at four characters
    // each. All 60 files need about 125,000 tokens, five times the window of 24,000 set below.
    const source = 'export const someName = someFunction(someArgument);\n'.repeat(160);
    await Promise.all(names.map((name) => writeFile(join(project, name), `// ${name}\n${source}`)));
    let step = 0;
    await start(({ body }) => {
      // A request without tools is the agent runtime asking for a summary, so return one.
      if (!JSON.parse(body).tools) return { text: 'All files so far are alike.' };
      // `step` is raised between the two bounds: 0 gives `slice(0, 4)`, and 14 gives `slice(56,
      // 60)`. With 15, the slice is empty, and the final answer follows.
      const read = names.slice(step * 4, ++step * 4);
      return read.length > 0
        ? {
            text: `Step ${step}.`,
            calls: read.map((name) => ({ name: 'read_file', arguments: { file_path: name } })),
          }
        : { text: 'I have read all of them.' };
    });
    providers.window = 24_000;
    await ask('m1', 'Read all 60 files, and tell what they have in common.', provider);
    const report = await service.waitForTurnEnd('m1');
    expect(report).toMatchObject({ status: 'completed', error: null });
    expect(
      JSON.stringify(report.units).match(/"status":"completed","display_verb":"Read"/g),
    ).toHaveLength(60);
    // Without this event, the test could pass although the conversation was never compacted.
    expect(service.events).toContainEqual(
      expect.objectContaining({ type: 'context.usage', compacted: true, turn_revision: 1 }),
    );
    expect(providers.requests.at(-1)?.body).toContain('Read all 60 files');
    const bodies = providers.requests.map(({ body }) => body);
    // Lists the files whose first line reached the model in no request. The extension in the
    // search text keeps `file1.ts` from matching `file11.ts`.
    expect(names.filter((name) => !bodies.some((body) => body.includes(`// ${name}`)))).toEqual([]);
    // OpenRouter reports the size of the context window, so the runtime can keep requests short enough. With other
    // providers, the runtime learns the size only when a request is refused.
    const refused = bodies.filter((body) => body.length / 4 > providers.window);
    // Bodies above 96,000 characters exceed the window by this estimate. One of them is accepted
    // where the size has to be learned; after that, the runtime must stay below it.
    expect(refused).toHaveLength(provider === 'openrouter' ? 0 : 1);
  });

  it('asks the model for smaller tool calls after the output limit has cut off a tool call', async () => {
    await start([
      { ...writes('a very long line'), fault: 'length' },
      writes('short'),
      { text: 'Done.' },
    ]);
    await ask('m1', 'Write.', provider);
    expect((await service.waitForTurnEnd('m1')).status).toBe('completed');
    // The call that was cut off must not run, not even in part, so only the second command leaves
    // a line.
    expect(await written()).toEqual(['short']);
    expect(providers.requests[1]?.body).toContain('Write less in one call');
  });
});

it('killing the agent runtime at any time neither loses a prompt nor repeats a command', async () => {
  // Simulates a model that runs four commands. The number of tool results in the request shows which command is next.
  await start(({ body }) => {
    const { messages } = JSON.parse(body);
    // The model keeps no count of its own. After a restart, the next command therefore depends
    // only on the results that the new runtime has recovered and sent.
    const done = JSON.stringify(messages).match(/"type":"tool_result"/g)?.length ?? 0;
    return done < 4 ? runs(`echo ${done} >> log.txt; sleep 0.08`) : { text: 'Done.' };
  });
  // Eight rounds, with kills after 0 to 350 ms. The four commands sleep for 320 ms in total, so
  // the kills hit different stages of the turn.
  for (let delay = 0; delay < 400; delay += 50) {
    const id = `c${delay}`;
    // Each round has its own conversation, but all share the project folder, so the previous log
    // has to go.
    await rm(join(project, 'log.txt'), { force: true });
    service.conversations.set(id, { folder: project });
    await ask(`${id}-m1`, `Write the log of ${id}.`, 'anthropic', id);
    await sleep(delay);
    // A process can't handle SIGKILL, so only what the runtime has already stored survives.
    runtime.child.kill('SIGKILL');
    await runtime.stop();
    await startRuntime();
    // Starts the turn again, as the cloud service does if it has received no report about the turn.
    service.send(service.createStartMessage(`${id}-m1`));
    expect((await service.waitForTurnEnd(`${id}-m1`)).status).toBe('completed');
    const lines = await written();
    expect(lines).toEqual([...new Set(lines)]);
    // Three of four lines are enough: a command that the kill interrupted isn't repeated, so its
    // line can be missing.
    expect(lines.length).toBeGreaterThanOrEqual(3);
    const last = providers.requests.at(-1)?.body ?? '';
    // The prompt reaches the runtime through `ask` and again with the start message, but may enter
    // the conversation only once.
    expect(last.match(new RegExp(`Write the log of ${id}`, 'g'))).toHaveLength(1);
  }
});
