/*
 * Checks that two abilities are derived from nothing but a model's name.
 */
import { expect, it } from 'vitest';
import { acceptsPicturesAndDocuments, doesModelSendSeparateProgressMessages } from './model-family';

// “claude-opus-4-20250514” counts as version 4.0, because a digit followed by more digits isn't
// read as a minor version. “claude-opus-5” is 5.0, which isn't above 5.
it.each([
  ['claude-opus-5-5', true, true],
  ['claude-opus-5', false, true],
  ['claude-fable-5-1', true, true],
  ['claude-sonnet-6', true, true],
  ['claude-opus-4-20250514', false, true],
  ['claude-haiku-5-5', false, true],
  ['gpt-6.1-sol', false, true],
  ['google/gemini-4-pro', false, true],
  ['some/text-model', false, false],
])(
  'the abilities of the AI model %s are derived from its name (sends progress messages: %s, accepts images: %s)',
  (name, progress, files) => {
    expect([
      doesModelSendSeparateProgressMessages(name),
      acceptsPicturesAndDocuments(name),
    ]).toEqual([progress, files]);
  },
);
