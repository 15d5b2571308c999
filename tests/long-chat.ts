import type { connectSimulatedAgentRuntime } from '../local/cloud/test-clients';

const PARAGRAPH = 'The queue needs a `store` of its own, **saved** with every change. '.repeat(6);

/** The answer of the agent in each turn of a long chat. */
export const ANSWER = `${PARAGRAPH}

| Where the draft is | Written |
|---|---|
| Open in the editor | every 2 s |

\`\`\`ts
export const store = new DraftStore();
\`\`\`

${PARAGRAPH}`;

type Runtime = Awaited<ReturnType<typeof connectSimulatedAgentRuntime>>;

/** Sends prompts to a chat, and lets the simulated agent runtime give the same answer to each of them. */
export async function addTurns(
  call: (method: string, path: string, body?: object) => Promise<unknown>,
  runtime: Runtime,
  chat: string,
  { count, answer = ANSWER }: { count: number; answer?: string },
): Promise<void> {
  for (let turn = 0; turn < count; turn++) {
    const command = { command_id: `${chat}-${turn}`, kind: 'send', content: `Prompt ${turn}` };
    await call('POST', `/agents/conversation-actors/${chat}/commands`, { command });
    runtime.report(chat, command.command_id, 1, 'completed', answer);
    await runtime.next('turn.stored');
  }
}
