/**
 * What agents write for the members of the wire's enums, in the order of their numbers. The first
 * member, 0, is nobody's: it says that nothing was given.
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

/** Null for what is not supported. */
export const enumContractValue = <Value>(values: readonly Value[], member: number): Value | null =>
  values[member - 1] ?? null;
