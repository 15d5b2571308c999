import { z } from 'zod';
import type { OfferedTool } from '../models/model';
import type { Reach } from '../turns/permission-rules';
import type { TurnTimeline } from '../turns/turn-timeline';
import type { ChangedFiles } from './changed-files';
import { ToolRefusal } from './contained-path';

export interface ToolAnswer {
  /** What the model reads. */
  text: string;
  /** A few words for the transcript, such as "3 files" or "exit=1". */
  summary?: string;
  failed?: boolean;
  /** Why it failed, in the user's words; without it the text says so. */
  reason?: string | undefined;
  /** Pictures and documents, for models that read them. */
  files?: ModelFile[];
  /** The text is that of a file of secrets: the transcript leaves it out. */
  holdsSecrets?: boolean;
  /** What the agent asked about goes on by itself: it may well ask again and again. */
  isWaiting?: boolean;
}

interface ModelFile {
  /** In base64. */
  data: string;
  mediaType: string;
  filename?: string;
}

/** One use of a tool: for whom, where, and until when. */
export interface ToolCallContext {
  conversationId: string;
  /** The chat that the user looks at; not the agent's own where it works for another one. */
  chatId: string;
  callId: string;
  /** The conversation's folder; tools that need one are offered only where there is one. */
  folder: string;
  /** The project's own folder, in whose place the chat may have got another one. */
  project: string;
  /** Somebody else than the user of this desktop has asked for it. */
  isForGuest: boolean;
  /** Whether the model reads pictures and documents. */
  seesFiles: boolean;
  /** The only site whose page may be used: the one that the user was asked for. */
  site: string | undefined;
  signal: AbortSignal;
  timeline: TurnTimeline;
  changes: ChangedFiles;
  /** What the tool is doing now, in a few words. */
  progress(text: string): void;
  /** What has come of the call already, while the tool waits for the rest. */
  announce(summary: string): void;
  /** With which a command signs in to the project's repository, and commits as the user. */
  gitSettingsFor(command: string, folder: string): Promise<NodeJS.ProcessEnv>;
  /** Brings home what a command has merged; answers what keeps the project's folder from it. */
  followMerge(command: string): Promise<string>;
}

export interface ToolCallView {
  verb: string;
  target: string;
  reach: Reach;
  /** What a lasting permission covers. */
  subject: string;
  command?: string;
  /** What the user should know besides, when he is asked. */
  about?: string;
  /** The file that is to be changed. */
  file?: string;
  /** All that has changed in the folder goes where others can read it. */
  showsFolder?: boolean;
}

/** What is looked up only for a question to the user. */
export interface PermissionRequestDetails {
  /** What the call does besides, below its target. */
  details: string[];
  /** In place of what the call's view says. */
  view: Partial<Pick<ToolCallView, 'command' | 'reach' | 'subject'>>;
  site?: string;
}

/** What a call would change, for the user to see before it may. */
export interface PlannedChange {
  path: string;
  before: Buffer | null;
  after: Buffer;
}

export interface AgentTool extends OfferedTool {
  /** Changes nothing, so that several of its calls can run at once. */
  onlyReads?: boolean;
  /** The chat gets a folder of its own before it is used for a change. */
  worksInFolder?: boolean;
  view(input: Record<string, unknown>): ToolCallView;
  plan?(input: Record<string, unknown>, use: ToolCallContext): Promise<PlannedChange>;
  askFor?(input: Record<string, unknown>, use: ToolCallContext): Promise<PermissionRequestDetails>;
  run(input: Record<string, unknown>, use: ToolCallContext): Promise<ToolAnswer>;
}

interface ToolDefinition<Input> {
  name: string;
  description: string;
  input: z.ZodType<Input>;
  onlyReads?: boolean;
  /** False for one that only speaks to the user. */
  worksInFolder?: boolean;
  view(input: Input): Pick<ToolCallView, 'verb' | 'target'> & Partial<ToolCallView>;
  plan?(input: Input, use: ToolCallContext): Promise<PlannedChange>;
  run(input: Input, use: ToolCallContext): Promise<ToolAnswer>;
}

/** A tool of the runtime itself, whose input is checked before anything looks at it. */
export function defineTool<Input>(definition: ToolDefinition<Input>): AgentTool {
  const { $schema: _, ...inputSchema } = z.toJSONSchema(definition.input, { io: 'input' });
  const read = (input: unknown): Input => {
    const result = definition.input.safeParse(input);
    if (result.success) return result.data;
    throw new ToolRefusal(`Wrong arguments: ${z.prettifyError(result.error)}`);
  };
  const { plan } = definition;
  return {
    name: definition.name,
    description: definition.description,
    inputSchema,
    onlyReads: definition.onlyReads ?? false,
    worksInFolder: definition.worksInFolder ?? true,
    view: (input) => ({ reach: 'look', subject: definition.name, ...definition.view(read(input)) }),
    ...(plan && { plan: async (input, use) => await plan(read(input), use) }),
    run: async (input, use) => await definition.run(read(input), use),
  };
}

export const MAX_ANSWER_LENGTH = 40_000;

/** Keeps the beginning and the end, where commands say what they did and how it ended. */
export function shortenMiddle(text: string, limit = MAX_ANSWER_LENGTH): string {
  if (text.length <= limit) return text;
  const half = Math.floor(limit / 2);
  const left = text.length - 2 * half;
  return `${text.slice(0, half)}\n[… ${left} characters left out …]\n${text.slice(-half)}`;
}
