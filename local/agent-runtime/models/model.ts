import type { AssistantModelMessage, ModelMessage } from 'ai';
import type { ProviderFailure } from './provider-failure';

/** A tool as the model is told of it; the schema is JSON Schema. */
export interface OfferedTool {
  name: string;
  description: string;
  inputSchema: Record<string, unknown>;
}

/** So begins what a model reads where a turn ended before its answer. */
export const TURN_ENDED = '[This turn ended here';

export interface ModelRequest {
  instructions: string;
  messages: ModelMessage[];
  tools: OfferedTool[];
  signal: AbortSignal;
  /** Names the conversation, whose requests begin alike: providers keep what they have read of it. */
  conversationId?: string;
}

export interface RequestedToolCall {
  id: string;
  name: string;
  input: Record<string, unknown>;
  /** The arguments were no JSON, or broke off before their end. */
  unreadable?: boolean;
}

export type ModelOutput =
  | { type: 'text'; text: string }
  /** What the model says of its work between two steps; it is no part of an answer. */
  | { type: 'progress'; text: string }
  /** The arguments of a call, while they are written. */
  | { type: 'call-input'; id: string; name: string; text: string }
  | { type: 'call'; call: RequestedToolCall }
  /** The model could not be asked, or broke off. It is asked again after the pause. */
  | { type: 'pause'; failure: ProviderFailure; milliseconds: number }
  /** The step begins anew: what it has said before does not count. */
  | { type: 'again' }
  /** Last of a step: what the model said, in the form in which it wants to be reminded of it. */
  | {
      type: 'end';
      messages: AssistantModelMessage[];
      contextTokens?: number;
      /** The model had to stop before it was done. */
      cut?: 'length';
    };

/** What answers: one step from the messages so far to text, tool calls or both. */
export interface AgentModel {
  /** How many tokens it takes at most, as far as that is known now. */
  readonly window: number;
  /** Whether it reads pictures and documents. */
  readonly seesFiles: boolean;
  step(request: ModelRequest): AsyncIterable<ModelOutput>;
}

export interface ModelSelection {
  provider: string;
  model_id: string;
  effort?: string;
}

export function readModelSelection(value: unknown): ModelSelection | null {
  if (typeof value !== 'object' || value === null) return null;
  const { provider, model_id, effort } = value as Record<string, unknown>;
  if (typeof provider !== 'string' || typeof model_id !== 'string') return null;
  if (!provider || !model_id) return null;
  return { provider, model_id, ...(typeof effort === 'string' && effort ? { effort } : {}) };
}
