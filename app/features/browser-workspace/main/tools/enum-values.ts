/** The names of enum values in the tool protocol. Their order must not change, because it determines their numbers. */

export const LOCATOR_KINDS = [
  'role',
  'label',
  'text',
  'placeholder',
  'test_id',
  'css',
  'playwright',
] as const;

export const MOUSE_BUTTONS = ['left', 'right', 'middle'] as const;

export const PRESS_KEYS = [
  'Enter',
  'Tab',
  'Escape',
  'Backspace',
  'Delete',
  'ArrowUp',
  'ArrowDown',
  'ArrowLeft',
  'ArrowRight',
  'Home',
  'End',
  'PageUp',
  'PageDown',
  'Space',
] as const;

export const WAIT_CONDITIONS = [
  'visible',
  'hidden',
  'attached',
  'detached',
  'enabled',
  'disabled',
  'url',
  'load',
] as const;

export const LOAD_STATES = ['domcontentloaded', 'load', 'networkidle'] as const;

export const enumContractValue = <Value>(
  values: readonly Value[],
  enumNumber: number,
): Value | null => values[enumNumber - 1] ?? null;
