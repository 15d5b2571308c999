/**
 * The names that agents use for the enum values of the protocol, in the order of their numbers. The value 0 has no
 * name, because it means that nothing was specified.
 */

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

/** Returns the value for an enum number, or null if it isn't supported. */
export const enumContractValue = <Value>(
  values: readonly Value[],
  enumNumber: number,
): Value | null => values[enumNumber - 1] ?? null;
