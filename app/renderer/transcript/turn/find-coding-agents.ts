import {
  type CodingAgentKind,
  listToolCalls,
  type TimelineBlock,
  type ToolCall,
} from '../../conversation/rows/timeline-block';
import { isNestedToolCall } from './tool-call-kind';

export type CredentialProvenance = NonNullable<ToolCall['credential_provenance']>;

export interface CodingAgentUse {
  agent: CodingAgentKind;
  /** The credentials that the agent used, or null if they are unknown. */
  provenance: CredentialProvenance | null;
}

const isCodingAgent = (kind: unknown): kind is CodingAgentKind =>
  kind === 'claude' || kind === 'codex';

/** Returns the coding agents that worked in a turn, in the order of their first call. */
export function codingAgentsOfTurn(blocks: readonly TimelineBlock[]): CodingAgentUse[] {
  const uses = new Map<CodingAgentKind, CodingAgentUse>();
  const traces = blocks
    .filter(({ kind }) => kind === 'assistant_trace')
    .sort((a, b) => a.order - b.order);
  for (const call of listToolCalls(traces)) {
    const { icon_kind, credential_provenance: provenance } = call;
    const agent = icon_kind ?? provenance?.executor;
    if (isNestedToolCall(call) || !isCodingAgent(agent)) continue;
    uses.set(agent, { agent, provenance: provenance ?? uses.get(agent)?.provenance ?? null });
  }
  return [...uses.values()];
}
