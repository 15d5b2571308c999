export type TimelineBlockKind =
  | 'assistant_trace'
  | 'markdown'
  | 'user_steer'
  | 'summary'
  | 'diff'
  | 'artifact'
  | 'wireframe_artifact'
  | 'todo_list';

export type TimelineScope = 'intermediate' | 'final';
export type TurnStatus = 'running' | 'completed' | 'paused' | 'canceled' | 'steered' | 'failed';
export type CodingAgentKind = 'claude' | 'codex';
export type CredentialSource = 'managed' | 'subscription' | 'api_key' | 'unknown';
export type ToolCallStatus =
  'running' | 'progress' | 'completed' | 'failed' | 'canceled' | 'interrupted';

/**
 * Describes how a summary, diff or document was produced, for example with the verb "Created" and the target "the
 * plan".
 */
export interface ProducerDisplay {
  verb?: string;
  target?: string;
}

export interface FileDiff {
  path?: string;
  additions?: number;
  deletions?: number;
  patch?: string;
  patch_omitted?: boolean;
}

export interface WireframeRef {
  title?: string;
  summary_text?: string;
  path?: string;
  revision?: number | string;
}

export interface TodoItem {
  content?: string;
  status?: 'pending' | 'in_progress' | 'completed';
  [field: string]: unknown;
}

/** The fields of all kinds of blocks. Each kind has only some of them. */
export interface TimelineBlockData {
  content?: string;
  label?: string;
  tool_call_id?: string;
  producer_display?: ProducerDisplay;
  file_diffs?: FileDiff[];
  undo_manifest?: { path?: string; baseline?: unknown }[];
  executor?: string;
  document_kind?: string;
  path?: string;
  title?: string;
  mime_type?: string;
  size?: number;
  attachment_id?: string;
  conversation_id?: string;
  content_hash?: string;
  ref?: WireframeRef;
  items?: TodoItem[];
  intent_summary?: string;
  todo_revision?: number | string;
}

export interface ToolCall {
  tool_call_id: string;
  /** The ID of a nested tool call. `tool_call_id` is then the ID of the outer call. */
  inner_tool_call_id?: string;
  row_level?: string;
  tool_name: string;
  status?: ToolCallStatus;
  display_verb?: string;
  display_target?: string;
  status_text?: string;
  description?: string;
  /** A complete sentence that is shown instead of `display_verb` and `display_target`. */
  action_description?: string;
  summary?: string;
  activity_label?: string;
  raw_arguments_text?: string;
  raw_result_excerpt?: string;
  raw_error_excerpt?: string;
  icon_kind?: CodingAgentKind;
  credential_provenance?: { executor?: CodingAgentKind; credential_source?: CredentialSource };
}

export interface TraceGroup {
  group_id?: string;
  parent_tool_call_id?: string;
  narration?: string;
  tool_calls?: ToolCall[];
}

/** A part of a turn's progress, as the agent runtime reports it. Nearly every field may be missing. */
export interface TimelineBlock {
  block_id: string;
  kind: TimelineBlockKind;
  revision?: number;
  order: number;
  scope?: TimelineScope;
  status?: TurnStatus;
  started_at?: string | null;
  completed_at?: string | null;
  elapsed_ms?: number;
  /** The groups of tool calls. Only blocks of the kind "assistant_trace" have them. */
  groups?: TraceGroup[];
  /** The block's content. Missing in blocks of the kind "assistant_trace". */
  data?: TimelineBlockData;
}

/** Lists all tool calls in the given blocks. */
export const listToolCalls = (blocks: readonly TimelineBlock[]): ToolCall[] =>
  blocks.flatMap(({ groups }) => groups ?? []).flatMap(({ tool_calls }) => tool_calls ?? []);
