import type { ModelMessage, ToolResultPart } from 'ai';
import type { AgentModel, RequestedToolCall } from '../models/model';
import { type AgentTool, shorten, type ToolAnswer, type ToolCallView } from '../tools/agent-tool';
import type { ChangedFiles } from '../tools/changed-files';
import { ToolRefusal } from '../tools/contained-path';
import type { PermissionRequests } from './permission-requests';
import type { ShownCall, TurnTimeline } from './turn-timeline';

const MOST_STEPS = 200;
const EXCERPT = 2_000;

export interface AgentTurn {
  conversationId: string;
  folder: string;
  instructions: string;
  messages: ModelMessage[];
  model: AgentModel;
  tools: AgentTool[];
  permissions: PermissionRequests;
  timeline: TurnTimeline;
  changes: ChangedFiles;
  signal: AbortSignal;
  /** The messages with which the user steered since the last step. */
  takeSteering(): { content: string; text: string }[];
  onText(text: string): void;
  /** The text so far was no answer but told of the step that begins. */
  onNarration(): void;
  onCall(call: ShownCall): void;
  /** How much of the model's context the conversation fills now. */
  onContext(tokens: number): void;
  onChange(): void;
}

/** Long texts cut one by one, so that the rest stays readable JSON. */
function shortArguments(input: Record<string, unknown>): Record<string, unknown> {
  return JSON.parse(
    JSON.stringify(input, (_, value) =>
      typeof value === 'string' && value.length > 1_000 ? `${value.slice(0, 1_000)}…` : value,
    ),
  );
}

function resultOf(call: RequestedToolCall, answer: ToolAnswer): ToolResultPart {
  const { text, failed, images = [] } = answer;
  const output: ToolResultPart['output'] =
    images.length > 0
      ? {
          type: 'content',
          value: [
            { type: 'text', text },
            ...images.map((image) => ({ type: 'image-data' as const, ...image })),
          ],
        }
      : { type: failed ? 'error-text' : 'text', value: text };
  return { type: 'tool-result', toolCallId: call.id, toolName: call.name, output };
}

async function runWithPermission(
  turn: AgentTurn,
  tool: AgentTool,
  call: RequestedToolCall,
  view: ToolCallView,
  shown: ShownCall,
): Promise<ToolAnswer> {
  const { conversationId, folder, signal, timeline, changes } = turn;
  const waiting = setTimeout(() => {
    shown.status_text = 'Waiting for permission';
    turn.onChange();
  }, 50);
  const answer = await turn.permissions
    .ask(
      {
        conversationId,
        projectPath: folder,
        toolName: tool.name,
        toolInput: shortArguments(call.input),
        description: `${view.verb} ${view.target}`.trim(),
        command: view.command ?? '',
        reach: view.reach,
        subject: view.subject,
      },
      signal,
    )
    .finally(() => clearTimeout(waiting));
  delete shown.status_text;
  if (!answer.allowed) {
    shown.status = 'canceled';
    return { text: 'The user did not allow this.', summary: 'not allowed', failed: true };
  }
  const progress = (text: string) => {
    shown.status_text = text;
    turn.onChange();
  };
  const use = { conversationId, callId: call.id, folder, signal, timeline, changes, progress };
  return await tool.run(call.input, use);
}

async function runCall(
  turn: AgentTurn,
  call: RequestedToolCall,
  calls: ShownCall[],
): Promise<ToolResultPart> {
  const tool = turn.tools.find(({ name }) => name === call.name);
  const shown: ShownCall = {
    tool_call_id: call.id,
    tool_name: call.name,
    status: 'running',
    display_verb: 'Use',
    display_target: call.name,
    raw_arguments_text: JSON.stringify(shortArguments(call.input)),
  };
  calls.push(shown);
  let answer: ToolAnswer;
  try {
    if (!tool) {
      throw new ToolRefusal(
        turn.folder
          ? `There is no tool ${call.name}.`
          : 'This chat has no project folder on this computer, so there are no file tools and no shell.',
      );
    }
    const view = tool.view(call.input);
    shown.display_verb = view.verb;
    shown.display_target = shorten(view.target, 300);
    shown.activity_label = `${view.verb} ${shown.display_target}`.trim();
    turn.onCall(shown);
    answer = await runWithPermission(turn, tool, call, view, shown);
  } catch (error) {
    turn.signal.throwIfAborted();
    if (error instanceof ToolRefusal) answer = { text: error.message, failed: true };
    else answer = { text: `The tool failed: ${(error as Error).message}`, failed: true };
  }
  delete shown.status_text;
  if (shown.status === 'running') shown.status = answer.failed ? 'failed' : 'completed';
  if (answer.summary) shown.summary = answer.summary;
  if (answer.failed) shown.raw_error_excerpt = shorten(answer.text, EXCERPT);
  else shown.raw_result_excerpt = shorten(answer.text, EXCERPT);
  turn.onCall(shown);
  return resultOf(call, answer);
}

/** Asks the model and runs what it calls, step by step, until it answers without calling anything. */
export async function runAgentTurn(turn: AgentTurn): Promise<void> {
  const { timeline, signal } = turn;
  const messages = [...turn.messages];
  for (let step = 0; step < MOST_STEPS; step++) {
    signal.throwIfAborted();
    const calls: RequestedToolCall[] = [];
    const output = turn.model.step({
      instructions: turn.instructions,
      messages,
      tools: turn.tools,
      signal,
    });
    for await (const part of output) {
      signal.throwIfAborted();
      if (part.type === 'text') {
        timeline.write(part.text);
        turn.onText(part.text);
      } else if (part.type === 'tool-call') calls.push(part.call);
      else {
        messages.push(...part.messages);
        if (part.contextTokens) turn.onContext(part.contextTokens);
      }
      turn.onChange();
    }

    if (calls.length > 0) {
      const group = timeline.beginCalls();
      turn.onNarration();
      const results: ToolResultPart[] = [];
      for (const call of calls) results.push(await runCall(turn, call, group.tool_calls));
      messages.push({ role: 'tool', content: results });
    }

    const steering = turn.takeSteering();
    if (calls.length === 0 && steering.length === 0) return;
    for (const { content, text } of steering) {
      timeline.steer(content);
      turn.onNarration();
      messages.push({ role: 'user', content: text });
    }
    turn.onChange();
  }
  timeline.write(`\n\nI stopped after ${MOST_STEPS} steps. Tell me to go on if you want me to.`);
}
