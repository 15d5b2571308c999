import type { AssistantModelMessage, ModelMessage } from 'ai';
import type { ProviderFailure } from './provider-failure';

/** A tool as it is described to the model. The schema is JSON Schema. */
export interface OfferedTool {
  name: string;
  description: string;
  inputSchema: Record<string, unknown>;
}

/** The beginning of a note to the model, which says that an earlier turn was interrupted. */
export const TURN_ENDED = '[This turn ended here';

export interface ModelRequest {
  instructions: string;
  messages: ModelMessage[];
  tools: OfferedTool[];
  signal: AbortSignal;
  /**
   * The key for the provider's prompt cache. All requests of a conversation begin with the same messages, so they share
   * a key.
   */
  conversationId?: string;
}

export interface RequestedToolCall {
  id: string;
  name: string;
  input: Record<string, unknown>;
  /** Whether the arguments weren't valid JSON or were cut off. */
  unreadable?: boolean;
}

export type ModelOutput =
  | { type: 'text'; text: string }
  /** A progress message between two steps. It isn't part of the answer. */
  | { type: 'progress'; text: string }
  /** A part of a call's arguments, while the model is writing them. */
  | { type: 'call-input'; id: string; name: string; text: string }
  | { type: 'call'; call: RequestedToolCall }
  /** The request failed or its answer was interrupted. The request is repeated after this pause. */
  | { type: 'pause'; failure: ProviderFailure; milliseconds: number }
  /** The answer begins again from the start, so its earlier output must be discarded. */
  | { type: 'again' }
  | {
      type: 'end';
      messages: AssistantModelMessage[];
      contextTokens?: number;
      /** Set if the model reached the maximum length of its output. */
      cut?: 'length';
    };

/** A model that continues a conversation. Each step results in text, tool calls or both. */
export interface AgentModel {
  /** The maximum number of tokens that the model accepts, as far as known. */
  readonly window: number;
  /** Whether the model accepts pictures and documents. */
  readonly seesFiles: boolean;
  step(request: ModelRequest): AsyncIterable<ModelOutput>;
}

export interface ModelSelection {
  provider: string;
  model_id: string;
  effort?: string;
}

export function parseModelSelection(value: unknown): ModelSelection | null {
  if (typeof value !== 'object' || value === null) return null;
  const { provider, model_id, effort } = value as Record<string, unknown>;
  if (typeof provider !== 'string' || typeof model_id !== 'string') return null;
  if (!provider || !model_id) return null;
  return { provider, model_id, ...(typeof effort === 'string' && effort ? { effort } : {}) };
}
