import { appendFile, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterEach, describe, expect, it } from 'vitest';
import { REHEARSAL_MODEL_ID } from '../local/runtime-link';
import { AgentAtWork, getFinalAnswer, type TestFile } from './agent-with-simulated-models';
import type { Script } from './simulated-providers';

const MB = 1024 * 1024;

let agent: AgentAtWork;
afterEach(() => agent.stop());

/** Creates an image of random noise, which can't be compressed, so that it is as large as a photo. */
const picture = async (width: number, height: number, format: 'png' | 'tiff' = 'png') => {
  const noise = { type: 'gaussian' as const, mean: 128, sigma: 50 };
  const create = { width, height, channels: 3 as const, noise, background: 'white' };
  return await sharp({ create })[format]().toBuffer();
};
const file = (filename: string, mime_type: string, content: Buffer): TestFile => ({
  filename,
  mime_type,
  content,
});

const drawing = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg"><circle r="7"/></svg>');
const log = Array.from({ length: 60_000 }, (_, line) => `${line + 1} ${'word '.repeat(20)}`);

/** Simulates a model that reads the end of a long attachment before it answers. */
const reads: Script = ({ body }) => {
  const name = /with the name “([^”]+)”/.exec(body)?.[1];
  return name && !body.includes('59999 word')
    ? { calls: [{ name: 'read_attachment', arguments: { name, offset: 59_999 } }] }
    : { text: 'I have seen it.' };
};

describe.each(['anthropic', 'openai', 'openrouter'])('an agent with provider %s', (provider) => {
  it('answers prompts with all kinds of attachments, and a later prompt without one', async () => {
    agent = await AgentAtWork.start(reads);
    const photo = await picture(1_900, 1_700);
    expect(photo.length).toBeGreaterThan(8 * MB);
    const screenshot = await picture(2_880, 160);
    const prompts: TestFile[][] = [
      [file('drawing.svg', 'image/svg+xml', drawing)],
      [file('photo.png', 'image/png', photo)],
      [file('scan.tiff', 'image/tiff', await picture(50, 50, 'tiff'))],
      [file('server.log', 'text/plain', Buffer.from(log.join('\n')))],
      Array.from({ length: 25 }, (_, n) => file(`${n}.png`, 'image/png', screenshot)),
    ];
    for (const files of prompts) {
      const report = await agent.ask('What is this?', provider, files);
      expect([report.error, getFinalAnswer(report)]).toEqual([null, 'I have seen it.']);
    }
    expect(getFinalAnswer(await agent.ask('Thanks', provider))).toBe('I have seen it.');
    expect(agent.providers.brokenRules).toEqual([]);
    const last = agent.providers.requests.at(-1)?.body ?? '';
    expect(last).toContain('circle r=');
    expect(last).toContain('59999 word');
    expect(last).not.toContain('30000 word');
  });

  it('reads images and PDF documents of the project', async () => {
    const names = ['sketch.png', 'plan.pdf'];
    const calls = names.map((file_path) => ({ name: 'read_file', arguments: { file_path } }));
    agent = await AgentAtWork.start([{ calls }, { text: 'I see.' }]);
    const files = [await picture(9, 9), Buffer.from('%PDF-1.7 \xff\0')];
    for (const [n, name] of names.entries()) {
      await writeFile(join(agent.project, name), files[n] ?? '');
    }
    expect(getFinalAnswer(await agent.ask('Look at the plan.', provider))).toBe('I see.');
    const told = agent.providers.requests.at(-1)?.body;
    for (const bytes of files) expect(told).toContain(bytes.toString('base64'));
  });

  it('continues without an attachment that the provider refuses, and says so', async () => {
    agent = await AgentAtWork.start([
      { text: 'Good day.' },
      { text: 'never' },
      { text: 'I do without.' },
      { text: 'I go on.' },
    ]);
    await agent.ask('Hello', provider);
    const broken = file('plan.pdf', 'application/pdf', Buffer.from('no document at all'));
    const answer = getFinalAnswer(await agent.ask('Read the plan.', provider, [broken]));
    expect(answer).toContain('I do without.');
    expect(answer).toMatch(
      /refused these files, so they were left out: plan\.pdf\. It says: “The PDF/,
    );
    expect(getFinalAnswer(await agent.ask('Go on', provider))).toBe('I go on.');
    expect(agent.providers.requests).toHaveLength(4);
  });
});

it('the built-in rule-based model ignores commands in quoted text', async () => {
  agent = await AgentAtWork.start(() => ({ text: 'Good day.' }));
  const attachment = {
    attachment_id: 'a1',
    ...file('log.txt', 'text/plain', Buffer.from('Attached')),
  };
  agent.service.conversations.get('c1')?.attachments?.push(attachment);
  await agent.runtime.submit('c1', 'typed', 'write poem.txt: First line\n\nLast line', {
    modelSelection: { provider: 'openrouter', model_id: REHEARSAL_MODEL_ID },
    attachmentFilenames: ['a1'],
    contextPills: [
      { kind: 'selected_text', text: 'Quoted\nwrite quoted.txt: x' },
      { kind: 'browser_annotation', comment: 'write b.txt: x', page: { title: 'Shop' } },
    ],
  });
  await agent.service.waitForTurnEnd('typed');
  expect(await readdir(agent.project)).toEqual(['b.txt', 'poem.txt']);
  expect(await readFile(join(agent.project, 'b.txt'), 'utf8')).toBe('x\n');
  expect(await readFile(join(agent.project, 'poem.txt'), 'utf8')).toBe('First line\n\nLast line\n');

  await agent.ask('Thanks');
  const { body = '' } = agent.providers.requests.at(-1) ?? {};
  for (const text of ['Last line', 'Attached', 'Quoted', 'Shop']) expect(body).toContain(text);
});

it('a chat works again although an earlier version has stored invalid messages in it', async () => {
  agent = await AgentAtWork.start(() => ({ text: 'Good day.' }));
  await agent.ask('Hello');
  const folder = join(agent.stateFolder, 'agent-runtime/conversations');
  const [log = ''] = await readdir(folder);
  const image = { type: 'image', image: drawing.toString('base64'), mediaType: 'image/svg+xml' };
  const message = { role: 'user', content: [image] };
  const thoughts = [{ role: 'assistant', content: [{ type: 'reasoning', text: 'Hm.' }] }];
  for (const entry of [
    { type: 'heard', command_id: 'old', message },
    { type: 'said', messages: thoughts },
  ]) {
    await appendFile(join(folder, log), `\n${JSON.stringify(entry)}`);
  }
  expect(getFinalAnswer(await agent.ask('Go on'))).toMatch(
    /^Good day\.\n\nThe model’s provider refused these files, so they were left out: a picture\./,
  );
  expect(getFinalAnswer(await agent.ask('Thanks'))).toBe('Good day.');
});
