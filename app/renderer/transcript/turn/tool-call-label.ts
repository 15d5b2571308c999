import type { ToolCall } from '../../conversation/rows/timeline-block';
import { describeToolCallTarget } from './tool-call-arguments';
import { formatToolName, joinWords } from './tool-call-live-label';
import { pastTenseVerb, toPresentParticiple } from './tool-verb';

export interface ToolCallLabel {
  verb: string;
  target: string;
  targetLabel: string;
  /** The row's visible text, which is also its accessible name. */
  disclosureName: string;
}

interface ToolCallWords {
  name: string;
  verb?: string;
  target?: string;
  status?: ToolCall['status'];
  rawArgumentsText?: string;
  hasNestedFailure?: boolean;
  actionDescription?: string;
}

const NAMES_A_FILE = /^(?:read|edit|write|inspect|list|create|update)/i;
const ABSOLUTE_PATH = /^(?:\/|[a-z]:[\\/])/i;
const HAS_WORDS = /[\p{L}\p{N}]/u;

const lastSegmentOf = (path: string) => path.split(/[\\/]/).findLast(Boolean) ?? path;

/** Returns the verb in the past tense for a completed call, and in its progressive form for a running one. */
function inflectVerb(verb: string, { status, hasNestedFailure }: ToolCallWords): string {
  if (status === 'completed' && !hasNestedFailure) return pastTenseVerb(verb);
  if (status === 'running' || status === 'progress') return toPresentParticiple(verb);
  return verb;
}

function findTarget(call: ToolCallWords, verb: string): string {
  const target = call.target?.trim() ?? '';
  const isTargetUsable = call.status !== 'failed' || HAS_WORDS.test(target);
  const targetFromArguments = isTargetUsable ? '' : describeToolCallTarget(call.rawArgumentsText);
  const knownTarget = targetFromArguments || target;
  if (knownTarget || verb) return knownTarget;
  return formatToolName(call.name) || 'tool';
}

/**
 * Returns the texts with which a row describes a tool call. If the agent has provided a description of the call, the
 * row shows only this description.
 */
export function toolCallTarget(call: ToolCallWords): ToolCallLabel {
  const description = call.actionDescription?.trim();
  if (description) {
    return {
      verb: '',
      target: description,
      targetLabel: description,
      disclosureName: description,
    };
  }
  const verb = call.verb?.trim() ?? '';
  const target = findTarget(call, verb);
  const isAbsoluteFilePath = NAMES_A_FILE.test(verb) && ABSOLUTE_PATH.test(target);
  const targetLabel = isAbsoluteFilePath ? lastSegmentOf(target) : target;
  const shownVerb = inflectVerb(verb, call);
  return {
    verb: shownVerb,
    target,
    targetLabel,
    disclosureName: joinWords(shownVerb, targetLabel),
  };
}
