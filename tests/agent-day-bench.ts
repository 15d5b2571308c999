/**
 * `npm run bench:day`: lets an agent do typical tasks in the real application, with the Next.js starter and with a
 * large repository. For each task, it prints the number of requests to the model, the tokens they contained, and the
 * prompts that the user had to write. Scripts simulate the model, and react to the results of the tools. The starter's
 * packages are downloaded from their registry.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { it } from 'vitest';
import { setGitIdentity } from '../app/features/project-source/main/project-fixture';
import { findFreePort } from '../base/node/free-port';
import { runGit } from '../base/node/git';
import { BENCHMARK_PROJECTS } from './agent-day-projects';
import {
  addPage,
  findAndRepair,
  publish,
  publishCart,
  renameFunction,
  repairTest,
  type ScriptedAgent,
} from './agent-day-scripts';
import { countTokens } from './provider-cache';
import { type ModelRequest, type ModelStep, SimulatedProviders } from './simulated-providers';
import { WorkingApplication } from './working-application';

const CLAUDE = { provider: 'anthropic', model_id: 'anthropic_claude_opus_5_5' };
const LONGEST_DAY_MS = 30 * 60_000;

let agent: ScriptedAgent | null = null;
let end = (_answer: string | Error) => {};
const cost = { steps: 0, tokens: 0, prompts: 0 };

function resultsIn(body: { messages: { content: unknown }[] }): string[] {
  const content = body.messages.at(-1)?.content;
  if (!Array.isArray(content)) return [];
  return content.flatMap(({ type, content: told }) => {
    if (type !== 'tool_result') return [];
    if (typeof told === 'string') return [told];
    return [told.map(({ text = '' }: { text?: string }) => text).join('\n')];
  });
}

function play({ body }: ModelRequest): ModelStep {
  const request = JSON.parse(body);
  if (!request.tools || !agent) return { text: 'Work' };
  cost.steps += 1;
  cost.tokens += countTokens(request);
  try {
    const { done, value } = agent.next(resultsIn(request));
    if (!done) return value;
    end(value);
    return { text: value };
  } catch (error) {
    end(error as Error);
    return { text: 'I give up.' };
  }
}

it.each(Object.entries(BENCHMARK_PROJECTS))(
  'an agent completes typical tasks in the project “%s”',
  async (name, place) => {
    const providers = new SimulatedProviders(play);
    const working = await WorkingApplication.start(async () => {}, await providers.start());
    const state = { redacted_label: '1234', validation_status: 'valid', last_validated_at: null };
    const keys = { anthropic_api_key: 'sk-ant-key-of-the-user-1234' };
    await working.call('credentials.saveApiKeys', keys, { anthropic: state });

    const created = await working.call<{ path: string }>(
      ...(['session.createProjectFolder', name, place.starter] as const),
    );
    const folder = created.path;
    await place.fill(folder);
    await setGitIdentity(folder);
    await runGit(['add', '--all'], folder, { timeoutMs: 60_000 });
    await runGit(['commit', '-qm', 'Begin'], folder, { timeoutMs: 60_000 });
    const facts = await working.call('getProjectCheckoutRegistration', folder, 'import');
    const { checkout, project_origin } = facts;
    const project = await working.ask('POST', '/projects', { name, checkout, project_origin });
    await working.call('registerProjectPath', folder);

    const prompt = async (chat: string, message: string, script: ScriptedAgent) => {
      cost.prompts += 1;
      const answered = new Promise<string | Error>((resolve) => {
        end = resolve;
      });
      agent = script;
      await working.submit(chat, message, crypto.randomUUID(), CLAUDE);
      const answer = await answered;
      if (answer instanceof Error) throw answer;
      return answer;
    };
    /** Waits until the latest deployment has ended, and returns it. */
    const published = async () => {
      for (;;) {
        const { runs } = await working.ask('GET', `/deployments?project_id=${project.id}`);
        const [last] = runs as unknown as { status: string; error: string }[];
        if (last && ['live', 'failed', 'cancelled'].includes(last.status)) return last;
        await sleep(500);
      }
    };
    const task = async (title: string, work: (chat: string) => Promise<unknown>) => {
      Object.assign(cost, { steps: 0, tokens: 0, prompts: 0 });
      await work(await working.newChat('full_access', CLAUDE, project as never));
      const { steps, tokens, prompts } = cost;
      const values = `${steps} steps\t${tokens} tokens\t${prompts} prompts`;
      process.stdout.write(`${name}: ${title}\t${values}\n`);
    };

    const port = await findFreePort();
    await task('add a page', (chat) => prompt(chat, 'Add our prices.', addPage(place, port)));
    await task('mend a test', (chat) => prompt(chat, 'A test fails.', repairTest()));
    await task('rename a function', (chat) => prompt(chat, 'Rename it.', renameFunction()));
    await task('publish', async (chat) => {
      await prompt(chat, 'Publish it.', publish());
      const { status, error } = await published();
      if (status !== 'live') throw new Error(`The publish ${status}: ${error}`);
    });
    await task('repair a build', async (chat) => {
      await prompt(chat, 'Publish a cart.', publishCart(place));
      if ((await published()).status === 'failed') {
        await prompt(chat, 'The publish has failed.', findAndRepair(place));
      }
      const { status, error } = await published();
      if (status !== 'live') throw new Error(`The publish ${status}: ${error}`);
    });
    await working.stop();
    providers.stop();
  },
  LONGEST_DAY_MS,
);
