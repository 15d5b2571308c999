import { setTimeout as sleep } from 'node:timers/promises';
import { z } from 'zod';
import {
  CloudRefusal,
  type CloudRequests,
  CloudUnreachable,
  isTemporaryFailure,
} from '../cloud/cloud-requests';
import { type AgentTool, defineTool } from '../tools/agent-tool';
import { ToolRefusal } from '../tools/contained-path';

const PATIENCE_MS = 60_000;
const PAUSE_MS = 1_000;

/** The turn whose agent starts a subagent. `askedBy` returns the ID of the prompt for which the agent is working. */
export interface DelegatingTurn {
  conversationId: string;
  turnId: string;
  askedBy(): string;
  /** Returns whether the prompt's author had left the chat before the turn began. The host can continue such turns. */
  authorHadLeft(): boolean;
}

/**
 * Creates the tool with which an agent delegates a part of its work to a subagent. The subagent starts at once, and
 * reports when it is done.
 */
export function createDelegateTaskTool(
  { conversationId, turnId, askedBy, authorHadLeft }: DelegatingTurn,
  requests: Pick<CloudRequests, 'json'>,
): AgentTool {
  return defineTool({
    name: 'delegate_task',
    worksInFolder: false,
    description:
      'Give a part of the work to another agent, which works in the same folder while you go on. It knows nothing of this conversation: say all that it needs. Its answer reaches you later in a message of its own, so do not wait for it. For work that stands by itself, such as a search through many files or a review.',
    input: z.object({
      title: z.string().trim().min(1).max(120).describe('The work in a few words.'),
      role: z
        .string()
        .trim()
        .max(60)
        .default('')
        .describe('What the agent is, such as "Reviewer".'),
      task: z.string().trim().min(1).max(100_000),
    }),
    view: ({ title }) => ({ verb: 'Delegate', target: title }),
    async run({ title, role, task }, { signal }) {
      const body = {
        // The ID is the same for each attempt, so that a lost response doesn't lead to a second subagent.
        id: `run_${crypto.randomUUID()}`,
        request_turn_id: turnId,
        asked_by_command_id: askedBy(),
        author_had_left: authorHadLeft(),
        title,
        role: role || null,
        task,
      };
      const path = `/agents/conversations/${encodeURIComponent(conversationId)}/delegations`;
      const since = Date.now();
      for (;;) {
        try {
          await requests.json({ method: 'POST', path, body, signal });
          return {
            text: 'The agent is at work. Its answer will reach you in a message of its own.',
            summary: 'at work',
          };
        } catch (error) {
          if (isTemporaryFailure(error) && Date.now() - since < PATIENCE_MS) {
            await sleep(PAUSE_MS, undefined, { signal });
            continue;
          }
          if (error instanceof CloudRefusal || error instanceof CloudUnreachable) {
            throw new ToolRefusal(`No agent was started: ${error.message}`);
          }
          throw error;
        }
      }
    },
  });
}
