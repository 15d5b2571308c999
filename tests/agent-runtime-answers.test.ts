import { execFileSync } from 'node:child_process';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, describe, expect, it } from 'vitest';
import { AgentAtWork, getFinalAnswer } from './agent-with-simulated-models';
import { eventually } from './eventually';
import type { ModelStep } from './simulated-providers';

let agent: AgentAtWork;
afterEach(() => agent.stop());

const looks: ModelStep = { calls: [{ name: 'list_files', arguments: {} }] };

describe.each(['anthropic', 'openai', 'openrouter'])('an agent with provider %s', (provider) => {
  it('ignores events of an unknown type', async () => {
    const fault = 'unknown-events';
    agent = await AgentAtWork.start([
      { thoughts: 'Hm.', text: 'I look.', ...looks, fault },
      { text: 'All is well.', fault },
    ]);
    expect(getFinalAnswer(await agent.ask('Look.', provider))).toBe('All is well.');
    expect(agent.providers.requests).toHaveLength(2);
  });

  it('accepts an answer with an unknown finish reason, without requesting it again', async () => {
    agent = await AgentAtWork.start([
      { text: 'I look.', ...looks, fault: 'unknown-end' },
      { text: 'All is well.', fault: 'unknown-end' },
    ]);
    expect(getFinalAnswer(await agent.ask('Look.', provider))).toBe('All is well.');
    expect(agent.providers.requests).toHaveLength(2);
  });

  it("doesn't send the reasoning of an incomplete response back to the model", async () => {
    agent = await AgentAtWork.start([
      { thoughts: 'I had better look.', ...looks },
      { thoughts: 'So much to think of', fault: 'length' },
      { text: 'I go on.' },
    ]);
    expect((await agent.ask('Look.', provider)).error?.code).toBe('provider_answer_cut');
    expect(getFinalAnswer(await agent.ask('Go on', provider))).toBe('I go on.');
    expect(agent.providers.brokenRules).toEqual([]);
    const last = agent.providers.requests.at(-1)?.body ?? '';
    expect(last).toContain('I had better look.');
    expect(last).not.toContain('So much');
  });

  it.each(['', 'I had better'])(
    'omits a prompt or file from later requests after the provider has refused its content (partial answer before the refusal: “%s”)',
    async (text) => {
      const refused = { text, fault: 'refusal' as const };
      agent = await AgentAtWork.start([
        { text: 'Good day.' },
        refused,
        { text: 'I help.' },
        { text: 'I read.', calls: [{ name: 'read_file', arguments: { file_path: 'a.txt' } }] },
        refused,
        { text: 'I do without it.' },
      ]);
      await writeFile(join(agent.project, 'a.txt'), 'A text that no model may read.');
      expect(getFinalAnswer(await agent.ask('My name is Ann.', provider))).toBe('Good day.');
      const { error } = await agent.ask('Forbidden words.', provider);
      expect(error?.message).toContain('because of its content policy');
      expect(getFinalAnswer(await agent.ask('Words that are allowed.', provider))).toBe('I help.');
      expect((await agent.ask('Read the text.', provider)).error?.code).toBe(error?.code);
      expect(getFinalAnswer(await agent.ask('Then without.', provider))).toBe('I do without it.');
      expect(agent.providers.brokenRules).toEqual([]);
      const last = agent.providers.requests.at(-1)?.body;
      expect(last).toMatch(/My name is Ann.*Left out.*Read the text.*Left out.*Then without/);
    },
  );

  it('retries if the provider becomes overloaded in the middle of an answer', async () => {
    agent = await AgentAtWork.start([
      { text: 'The beginning of it', fault: 'overloaded' },
      { text: 'The whole of it' },
    ]);
    expect(getFinalAnswer(await agent.ask('Hello', provider))).toBe('The whole of it');
    expect(JSON.stringify(agent.service.reports)).toContain(
      'is overloaded or unavailable. Trying again in',
    );
  });

  it('retries once if the provider stops responding, and then reports an error', async () => {
    agent = await AgentAtWork.start(() => ({ text: 'Half', fault: 'silence' }), {
      VOSTREL_PROVIDER_SILENCE_MS: '300',
    });
    expect((await agent.ask('Hello', provider)).error?.message).toContain('timed out');
    // Waits for the second request to the model, because on a busy computer it may be recorded only after the turn has
    // failed.
    await eventually(() => expect(agent.providers.requests).toHaveLength(2));
  });
});

it("an agent works without reasoning summaries after OpenAI has refused them, and doesn't request them again", async () => {
  const fault = {
    status: 400,
    message: 'Your organization must be verified to generate reasoning summaries.',
  };
  agent = await AgentAtWork.start(({ body }) =>
    body.includes('"summary":"auto"') ? { fault } : { thoughts: 'Hm.', text: 'Good day.' },
  );
  expect(getFinalAnswer(await agent.ask('Hello', 'openai'))).toBe('Good day.');
  expect(getFinalAnswer(await agent.ask('Hello again', 'openai'))).toBe('Good day.');
  expect(agent.providers.requests).toHaveLength(3);
  expect(agent.providers.requests.at(-1)?.body).toContain('sealed-');
});

it('an agent works as long as it gets new results, and stops when the same call returns the same result 20 times', async () => {
  const steps = 230;
  agent = await AgentAtWork.start((_, n) =>
    n === steps
      ? { text: 'All is counted.' }
      : { calls: [{ name: 'project_shell', arguments: { command: `echo ${n % 19}` } }] },
  );
  expect(getFinalAnswer(await agent.ask('Count.'))).toBe('All is counted.');
  await agent.stop();

  agent = await AgentAtWork.start(() => looks);
  const { error } = await agent.ask('Look.');
  expect(error?.message).toContain('The same call returned the same result 20 times: list_files.');
  expect(agent.providers.requests).toHaveLength(20);
});

it('a model that calls an unknown tool is told the names of the available ones', async () => {
  agent = await AgentAtWork.start([
    { calls: [{ name: 'bash', arguments: { command: 'ls' } }] },
    { text: 'I see.' },
  ]);
  expect(getFinalAnswer(await agent.ask('Look.'))).toBe('I see.');
  expect(agent.providers.requests.at(-1)?.body).toMatch(
    /no tool bash\. The available tools are: .*project_shell/,
  );
});

it('changes that an agent has stashed are restored automatically at the end of the turn', async () => {
  const run = (command: string) => ({ calls: [{ name: 'project_shell', arguments: { command } }] });
  let setAside = '';
  let bringBack = '';
  agent = await AgentAtWork.start(({ body }, n) => {
    if (n === 1) return run('git stash -qu && cat page; git stash pop');
    if (n === 4) return run(setAside);
    if (n !== 2) return { text: 'It was so before.' };
    const told = /: (git add .*?)\\n.*?: (if git .*?)\\n/.exec(body) ?? [];
    [, setAside = '', bringBack = ''] = told.map((text) => JSON.parse(`"${text}"`));
    return run(`${setAside} && cat page && ls; ${bringBack}`);
  });
  const git = (...args: string[]) =>
    execFileSync('git', args, { cwd: agent.project, encoding: 'utf8' });
  const write = (name: string, text: string) => writeFile(join(agent.project, name), text);
  git('init', '-q');
  for (const [key, value] of [
    ['user.name', 'Ada'],
    ['user.email', 'ada@example.com'],
  ] as const) {
    git('config', key, value);
  }
  await write('page', 'old\n');
  git('add', '.');
  git('commit', '-qm', 'Begin');
  await write('page', "the user's");
  git('stash', '-q');
  await write('page', "the agent's");
  await write('new', "the agent's");
  const state = () => [git('status', '-bs'), git('diff'), git('rev-parse', 'HEAD', 'stash')];
  const begun = state();
  expect(getFinalAnswer(await agent.ask('Was it so before?'))).toBe('It was so before.');
  const lastRequest = () => agent.providers.requests.at(-1)?.body;
  expect(lastRequest()).toContain('old\\npage\\nExit code 0.');
  expect(state()).toEqual(begun);
  // In this turn, the agent stashes its changes and doesn't restore them. The agent runtime must restore them at the
  // end of the turn.
  await agent.ask('And now?');
  expect(state()).toEqual(begun);
  const byHand = (command: string) =>
    execFileSync('bash', ['-c', command], { cwd: agent.project, encoding: 'utf8' });
  const setAsideByHand = () => byHand(setAside);
  setAsideByHand();
  await agent.ask('And now?');
  expect(state()).toEqual(begun);
  git('add', '.');
  git('commit', '-qm', 'Go on');
  const unchanged = 'No local changes to save\nold\nNothing was set aside\n';
  expect(byHand(`${setAside} && git show HEAD~1:page; ${bringBack}`)).toBe(unchanged);
  await write('page', 'more');
  setAsideByHand();
  await write('page', "the user's again");
  await agent.ask('And now?');
  expect(lastRequest()).toContain('Your stashed changes: not restored yet');
});
