import { z } from 'zod';
import type { OfferedTool } from '../models/model';
import type { ToolCallAccessLevel } from '../turns/permission-rules';
import type { TurnTimeline } from '../turns/turn-timeline';
import type { ChangedFiles } from './changed-files';
import { ToolRefusal } from './contained-path';

export interface ToolAnswer {
  /** The text that the model reads. */
  text: string;
  /** A few words that summarize the result in the transcript, such as "3 files" or "exit=1". */
  summary?: string;
  failed?: boolean;
  /** The error message that the user sees if the tool call fails. Defaults to `text`. */
  reason?: string | undefined;
  /** Pictures and documents, for models that accept them. */
  files?: ModelFile[];
  /** Whether the text comes from a secret file, so that the transcript must not contain it. */
  holdsSecrets?: boolean;
  /** Whether the call only checks on something that is still running. An agent may repeat such a call many times. */
  isWaiting?: boolean;
}

interface ModelFile {
  /** The bytes in Base64. */
  data: string;
  mediaType: string;
  filename?: string;
}

/** The context of a single tool call. */
export interface ToolCallContext {
  conversationId: string;
  /** The ID of the chat that the user sees. It differs from `conversationId` if a subagent makes the call. */
  chatId: string;
  callId: string;
  /**
   * The conversation's folder, or an empty string if it has none. In that case, tools that need a folder aren't
   * offered.
   */
  folder: string;
  /** The project folder. It differs from `folder` if the chat works in a worktree. */
  project: string;
  /** Whether the agent is working for a collaborator, and not for the user of this computer. */
  isForGuest: boolean;
  /** Whether the model accepts pictures and documents. */
  seesFiles: boolean;
  /**
   * The website that the user has allowed for this call. The tool can't use pages of other websites. Undefined if the
   * user wasn't asked about a website.
   */
  site: string | undefined;
  signal: AbortSignal;
  timeline: TurnTimeline;
  changes: ChangedFiles;
  /** Shows what the tool is doing now, in a few words. */
  progress(text: string): void;
  /** Shows a preliminary result while the tool is still running. */
  announce(summary: string): void;
  /**
   * Returns the environment variables with which a command signs in to the project's repository, and commits as the
   * user.
   */
  gitSettingsFor(command: string, folder: string): Promise<NodeJS.ProcessEnv>;
  /**
   * Adds the merged commits to the project folder if the command has merged a pull request. Returns a message for the
   * agent, or an empty string.
   */
  followMerge(command: string): Promise<string>;
}

export interface ToolCallView {
  verb: string;
  target: string;
  reach: ToolCallAccessLevel;
  /** Describes what a permanent permission for this call would cover. */
  subject: string;
  command?: string;
  /** Additional information about the tool call, which the permission request displays. */
  about?: string;
  /** The path of the file that the call changes. */
  file?: string;
  /**
   * Whether the call lets other people read everything that has changed in the folder, for example by publishing it.
   */
  showsFolder?: boolean;
}

/** Details of a permission request that are determined only if the user has to be asked. */
export interface PermissionRequestDetails {
  /**
   * Further details of the call, such as its arguments. The permission request lists them below the description of the
   * call.
   */
  details: string[];
  /** Overrides some of the properties that the tool's `view` function has returned. */
  view: Partial<Pick<ToolCallView, 'command' | 'reach' | 'subject'>>;
  site?: string;
}

/** The change that a call would make. The user sees it before giving permission. */
export interface PlannedChange {
  path: string;
  before: Buffer | null;
  after: Buffer;
}

export interface AgentTool extends OfferedTool {
  /** Whether the tool changes nothing, so that several of its calls can run in parallel. */
  onlyReads?: boolean;
  /**
   * Whether the tool works on the chat's files. If so, the chat usually gets its own copy of the project before the
   * tool first changes a file.
   */
  worksInFolder?: boolean;
  view(input: Record<string, unknown>): ToolCallView;
  plan?(input: Record<string, unknown>, context: ToolCallContext): Promise<PlannedChange>;
  askFor?(
    input: Record<string, unknown>,
    context: ToolCallContext,
  ): Promise<PermissionRequestDetails>;
  run(input: Record<string, unknown>, context: ToolCallContext): Promise<ToolAnswer>;
}

interface ToolDefinition<Input> {
  name: string;
  description: string;
  input: z.ZodType<Input>;
  onlyReads?: boolean;
  /** Whether the tool uses the files in the chat's folder. The default is true. */
  worksInFolder?: boolean;
  view(input: Input): Pick<ToolCallView, 'verb' | 'target'> & Partial<ToolCallView>;
  plan?(input: Input, context: ToolCallContext): Promise<PlannedChange>;
  run(input: Input, context: ToolCallContext): Promise<ToolAnswer>;
}

/** Creates a tool that runs in this process. Its input is validated before anything else uses it. */
export function defineTool<Input>(definition: ToolDefinition<Input>): AgentTool {
  const { $schema: _, ...inputSchema } = z.toJSONSchema(definition.input, { io: 'input' });
  const parseInput = (input: unknown): Input => {
    const result = definition.input.safeParse(input);
    if (result.success) return result.data;
    throw new ToolRefusal(`Invalid arguments: ${z.prettifyError(result.error)}`);
  };
  const { plan } = definition;
  return {
    name: definition.name,
    description: definition.description,
    inputSchema,
    onlyReads: definition.onlyReads ?? false,
    worksInFolder: definition.worksInFolder ?? true,
    view: (input) => ({
      reach: 'look',
      subject: definition.name,
      ...definition.view(parseInput(input)),
    }),
    ...(plan && { plan: async (input, context) => await plan(parseInput(input), context) }),
    run: async (input, context) => await definition.run(parseInput(input), context),
  };
}

export const MAX_ANSWER_LENGTH = 40_000;

/**
 * Removes the middle of a text that is too long. The beginning and the end of a command's output are the most helpful
 * parts.
 */
export function truncateMiddle(text: string, maxLength = MAX_ANSWER_LENGTH): string {
  if (text.length <= maxLength) return text;
  const half = Math.max(0, Math.floor(maxLength / 2));
  const omittedLength = text.length - 2 * half;
  return `${text.slice(0, half)}\n[… ${omittedLength} characters omitted …]\n${text.slice(text.length - half)}`;
}
