import type { ModelMessage } from 'ai';

/** A tool as the model is told of it; the schema is JSON Schema. */
export interface OfferedTool {
  name: string;
  description: string;
  inputSchema: Record<string, unknown>;
}

export interface ModelRequest {
  instructions: string;
  messages: ModelMessage[];
  tools: OfferedTool[];
  signal: AbortSignal;
}

export interface RequestedToolCall {
  id: string;
  name: string;
  input: Record<string, unknown>;
}

export type ModelOutput =
  | { type: 'text'; text: string }
  | { type: 'tool-call'; call: RequestedToolCall }
  /** Last of a step: what the model said, in the form in which it wants to be reminded of it. */
  | { type: 'end'; messages: ModelMessage[]; contextTokens?: number };

/** What answers: one step from the messages so far to text, tool calls or both. */
export interface AgentModel {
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
