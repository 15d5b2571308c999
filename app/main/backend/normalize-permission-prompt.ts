/*
 * Converts untyped permission prompts from the agent runtime to objects with a fixed shape. Small
 * readers fetch each field and replace values of the wrong type or outside the allowed list, so
 * that one bad field doesn't discard the prompt. The prompt's choices go through the same readers,
 * one by one.
 */
import { isRecord } from '../../../base/common/is-record';
import type {
  PermissionChoice,
  PermissionPrompt,
  PermissionRisk,
} from '../../shared/permission-prompt';

type Raw = Readonly<Record<string, unknown>>;

/**
 * Request 'r' gets the correlation ID 'sidecar:r'.
 */
export const SIDECAR_CORRELATION_PREFIX = 'sidecar:';

/** Reads a field whose name may be written in camel case or snake case. */
const readField = (raw: Raw, name: string): unknown =>
  name in raw ? raw[name] : raw[name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)];
/**
 * Doesn't convert other types: the number 5 gives an empty string, just like a missing field.
 */
const readText = (raw: Raw, name: string): string => {
  // The camel-case name wins if it is present at all, whatever its value.
  const value = readField(raw, name);
  return typeof value === 'string' ? value : '';
};

/**
 * Compares exactly, so 'High' doesn't match 'high' and gives the fallback.
 */
const oneOf = <Value extends string>(
  value: unknown,
  allowedValues: readonly Value[],
  otherwise: Value,
) => allowedValues.find((candidate) => candidate === value) ?? otherwise;
const readRisk = (value: unknown): PermissionRisk =>
  oneOf(value, ['low', 'medium', 'high', 'critical'], 'medium');

/**
 * Names of one word, such as `behavior`, are the same in both spellings and are read directly.
 * isDefault accepts any truthy value, for example 1.
 */
export const normalizeSidecarPermissionChoice = (raw: Raw): PermissionChoice => ({
  choiceId: readText(raw, 'choiceId'),
  label: readText(raw, 'label'),
  // Treats an unknown behavior as “deny”, and an unknown scope as “once”.
  behavior: oneOf(raw.behavior, ['allow', 'deny'], 'deny'),
  grantScope: oneOf(readField(raw, 'grantScope'), ['once', 'thread', 'project'], 'once'),
  pattern: readText(raw, 'pattern'),
  risk: readRisk(raw.risk),
  isDefault: Boolean(readField(raw, 'isDefault')),
});

/**
 * Converts a permission prompt from the agent runtime to the form that the window receives. Missing and invalid fields
 * get safe defaults.
 */
export function normalizeSidecarPermissionPrompt(raw: Raw): PermissionPrompt {
  const requestId = readText(raw, 'requestId');
  const toolInput = readField(raw, 'toolInput');
  // This and the following texts are optional in the result. Spreading an empty string adds
  // nothing, so the key is absent instead of empty.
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
    risk: readRisk(raw.risk),
    reason: readText(raw, 'reason'),
    ...(conversationId && { conversationId }),
    ...(askedBy && { askedBy }),
    ...(delegatedTitle && { delegatedTitle }),
    ...(target && { target }),
    ...(patch && { patch }),
  };
}
