/*
 * Measures how much of a long chat the simulated providers count as read from their prompt cache.
 * The first prompt makes the model read 150 files one by one, and two short prompts follow, with
 * the providers' clock moved ahead by half an hour after each answer. The recorded usage then
 * shows which share of the tokens was not cached.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, expect, it } from 'vitest';
import { AgentAtWork, getFinalAnswer } from './agent-with-simulated-models';

const STEPS = 150;
const HALF_AN_HOUR = 30 * 60_000;

let agent: AgentAtWork;
afterEach(() => agent.stop());

it.each(['anthropic', 'openai', 'openrouter'])(
  'a long chat is mostly read from the prompt cache of %s, even half an hour after the last prompt',
  async (provider) => {
    const prompt = ['Read the files, all of them.', 'Thanks', 'What does this say?'];
    agent = await AgentAtWork.start((_, n) =>
      n <= STEPS
        ? {
            thoughts: `Now file ${n}.`,
            text: `I read file ${n}.`,
            calls: [{ name: 'read_file', arguments: { file_path: `${n}.txt` } }],
          }
        : { text: `Answer ${n}.` },
    );
    await writeFile(join(agent.project, 'AGENTS.md'), 'Answer in short sentences.');
    for (let n = 1; n <= STEPS; n++) {
      // Each line starts with the file's number, so no two files are alike. File 1 has 14 lines of
      // 192 characters, about 2.7 kB.
      const text = `${n} ${'some words of a file '.repeat(9)}\n`.repeat(14);
      await writeFile(join(agent.project, `${n}.txt`), text);
    }
    const notes = { filename: 'notes.txt', mime_type: 'text/plain', content: Buffer.from('Note.') };
    for (const [index, files] of [[], [], [notes]].entries()) {
      const report = await agent.ask(prompt[index] ?? '', provider, files);
      // The answers are numbered by request, so the first prompt must end with `Answer 151.` A
      // different number would reveal additional or missing requests.
      expect([report.error, getFinalAnswer(report)]).toEqual([
        null,
        `Answer ${STEPS + index + 1}.`,
      ]);
      agent.providers.laterMs += HALF_AN_HOUR;
    }

    const { requests, usage, brokenRules } = agent.providers;
    expect(brokenRules).toEqual([]);
    // The first prompt takes 151 requests, 150 with a tool call and one with the answer. The other
    // two take one each, which makes 153.
    expect(requests).toHaveLength(STEPS + 3);
    const mark = provider === 'openai' ? '"prompt_cache_key":"c1"' : '"ttl":"1h"';
    expect(requests.filter(({ body }) => !body.includes(mark))).toEqual([]);
    const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0);
    const tokens = sum(usage.map((each) => each.tokens));
    const paid = tokens - sum(usage.map((each) => each.cached));
    expect(paid / tokens).toBeLessThan(0.2);
    // The last two requests are those after the pauses, and each must be mostly cached by itself,
    // because the total above could hide a single miss.
    for (const { tokens, cached } of usage.slice(-2)) expect(cached / tokens).toBeGreaterThan(0.8);
  },
);
