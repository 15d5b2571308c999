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

export interface ParentTurn {
  conversationId: string;
  turnId: string;
  getPromptId(): string;
  /**
   * Returns whether the author of the prompt had left the chat before the turn began. This is the case, for example, if
   * the host has retried the prompt of a former collaborator.
   */
  hasPromptAuthorLeftChat(): boolean;
}

/**
 * Creates the tool with which an agent delegates a part of its work to a subagent. The subagent starts at once, and
 * reports when it is done.
 */
export function createDelegateTaskTool(
  { conversationId, turnId, getPromptId, hasPromptAuthorLeftChat }: ParentTurn,
  cloudRequests: Pick<CloudRequests, 'json'>,
): AgentTool {
  return defineTool({
    name: 'delegate_task',
    worksInFolder: false,
    description:
      'Delegate independent work, such as a review or a search through many files, to another agent. It works in the same folder while you continue. It doesn’t know this chat, so include everything that it needs to know. Don’t wait for its answer: you will get it later in a new message.',
    input: z.object({
      title: z.string().trim().min(1).max(120).describe('Short title of the task.'),
      role: z.string().trim().max(60).default('').describe('The agent’s role, such as "Reviewer".'),
      task: z.string().trim().min(1).max(100_000),
    }),
    view: ({ title }) => ({ verb: 'Delegate', target: title }),
    async run({ title, role, task }, { signal }) {
      const body = {
        // The ID is created once and sent with each attempt, so that the cloud service doesn't start a second subagent
        // if the request is repeated.
        id: `run_${crypto.randomUUID()}`,
        request_turn_id: turnId,
        asked_by_command_id: getPromptId(),
        author_had_left: hasPromptAuthorLeftChat(),
        title,
        role: role || null,
        task,
      };
      const path = `/agents/conversations/${encodeURIComponent(conversationId)}/delegations`;
      const since = Date.now();
      for (;;) {
        try {
          await cloudRequests.json({ method: 'POST', path, body, signal });
          return {
            text: 'The agent has started. You will get its answer in a new message.',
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
