import { isRecord } from '../../../base/common/is-record';
import type {
  PermissionChoice,
  PermissionPrompt,
  PermissionRisk,
} from '../../shared/permission-prompt';

type Raw = Readonly<Record<string, unknown>>;

export const SIDECAR_CORRELATION_PREFIX = 'sidecar:';

/** The runtime writes its keys in either style. */
const read = (raw: Raw, name: string): unknown =>
  name in raw ? raw[name] : raw[name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)];
const readText = (raw: Raw, name: string): string => {
  const value = read(raw, name);
  return typeof value === 'string' ? value : '';
};

const oneOf = <Value extends string>(value: unknown, known: readonly Value[], otherwise: Value) =>
  known.find((candidate) => candidate === value) ?? otherwise;
const riskOf = (value: unknown): PermissionRisk =>
  oneOf(value, ['low', 'medium', 'high', 'critical'], 'medium');

export const normalizeSidecarPermissionChoice = (raw: Raw): PermissionChoice => ({
  choiceId: readText(raw, 'choiceId'),
  label: readText(raw, 'label'),
  // In doubt a button refuses, and an approval holds once.
  behavior: oneOf(raw.behavior, ['allow', 'deny'], 'deny'),
  grantScope: oneOf(read(raw, 'grantScope'), ['once', 'thread', 'project'], 'once'),
  pattern: readText(raw, 'pattern'),
  risk: riskOf(raw.risk),
  isDefault: Boolean(read(raw, 'isDefault')),
});

export function normalizeSidecarPermissionPrompt(raw: Raw): PermissionPrompt {
  const requestId = readText(raw, 'requestId');
  const toolInput = read(raw, 'toolInput');
  const conversationId = readText(raw, 'conversationId');
  const askedBy = readText(raw, 'askedBy');
  const delegatedTitle = readText(raw, 'delegatedTitle');
  const target = readText(raw, 'target');
  const patch = readText(raw, 'patch');
  return {
    correlationId: SIDECAR_CORRELATION_PREFIX + requestId,
    requestId,
    toolName: readText(raw, 'toolName'),
    toolInput: isRecord(toolInput) ? { ...toolInput } : {},
    description: readText(raw, 'description'),
    choices: Array.isArray(raw.choices)
      ? raw.choices.filter(isRecord).map(normalizeSidecarPermissionChoice)
      : [],
    command: readText(raw, 'command'),
    projectPath: readText(raw, 'projectPath'),
    risk: riskOf(raw.risk),
    reason: readText(raw, 'reason'),
    ...(conversationId && { conversationId }),
    ...(askedBy && { askedBy }),
    ...(delegatedTitle && { delegatedTitle }),
    ...(target && { target }),
    ...(patch && { patch }),
  };
}
