/*
 * Tests how the draft of the default chat settings goes from a choice, through the delay, to the
 * answer of the save request. openDraft replaces both time and the request: pass moves a clock
 * that stands still otherwise, and each request waits in asked until the test answers it. A test
 * can therefore look at the draft between any two of these steps. The times passed to pass are
 * chosen around the draft's delay of 350 ms.
 */
import { expect, it } from 'vitest';
import type { RunLater } from '../run-later';
import {
  type ChatDefaults,
  createAutoSavedChatDefaults,
  type StoredDefaults,
} from './chat-defaults-draft';

const model = (model_id: string) => ({ provider: 'openai', model_id });
const providers = {
  anthropic: false,
  openai: true,
  google: false as const,
  default_model_selection: model('one'),
  model_catalog: ['one', 'two', 'three'].map((model_id) => ({
    model_selection: model(model_id),
    model_id,
    label: model_id,
    provider: 'openai',
  })),
};
/**
 * These defaults can be saved as soon as something is chosen: they aren't a fallback, and all
 * three models used in the tests are in the catalog.
 */
const STORED: StoredDefaults = {
  default_model_selection: model('one'),
  default_coding_agent: 'codex',
  isUsingFallback: false,
  providers,
};
const getModelId = ({ default_model_selection }: ChatDefaults) => default_model_selection.model_id;

/** Creates a draft. The test controls its timers and its requests to save. */
function openDraft(stored = STORED) {
  let now = 0;
  const timers = new Set<{ at: number; run(): void }>();
  // The returned function removes the timer again. The draft needs this when a newer choice
  // replaces one that is still waiting.
  const runLater: RunLater = (milliseconds, run) => {
    const timer = { at: now + milliseconds, run };
    timers.add(timer);
    return () => timers.delete(timer);
  };
  const asked: { defaults: ChatDefaults; answer(error?: Error): Promise<void> }[] = [];
  const save = (defaults: ChatDefaults) =>
    new Promise<ChatDefaults>((resolve, reject) => {
      // Without an error, the request succeeds with exactly the defaults that were sent. Waiting
      // afterwards gives the draft time to handle the result before the test continues.
      const answer = async (error?: Error) => {
        if (error) reject(error);
        else resolve(defaults);
        await settle();
      };
      asked.push({ defaults, answer });
    });
  // A real timer runs only after the promise callbacks that are already queued. The draft starts
  // its saves in such callbacks, so a check without this wait could come too early.
  const settle = () => new Promise<void>((resolve) => setTimeout(resolve));
  const unsaved = new Set<ChatDefaults>();
  const keepUnsaved = (defaults: ChatDefaults) => {
    unsaved.add(defaults);
    return () => void unsaved.delete(defaults);
  };
  return {
    draft: createAutoSavedChatDefaults(stored, save, keepUnsaved, runLater),
    asked,
    unsaved: () => [...unsaved].map(getModelId),
    models: () => asked.map(({ defaults }) => getModelId(defaults)),
    settle,
    async pass(milliseconds: number) {
      now += milliseconds;
      // The copy keeps timers that are added during the loop out of this pass. A timer that was
      // cancelled during the loop isn't run either, because delete then returns false.
      for (const timer of Array.from(timers)) {
        if (timer.at <= now && timers.delete(timer)) timer.run();
      }
      await settle();
    },
  };
}

it('two changes of the default chat settings in quick succession are saved together', async () => {
  const { draft, asked, pass } = openDraft();
  draft.choose({ default_model_selection: model('two') });
  // The first choice would be saved at 350. The second one, made at 349, moves that to 699, so
  // nothing has been sent at 698 and the last millisecond triggers the save.
  await pass(349);
  draft.choose({ default_coding_agent: 'claude' });
  await pass(349);
  expect(asked).toEqual([]);
  await pass(1);
  expect(asked.map(({ defaults }) => defaults)).toEqual([
    { default_model_selection: model('two'), default_coding_agent: 'claude' },
  ]);
  await asked[0]?.answer();
  expect(draft.getSnapshot()).toMatchObject({ isDirty: false, isSaving: false, isSaved: true });
  await pass(2000);
  expect(draft.getSnapshot().isSaved).toBe(false);
});

it('a new default model is saved immediately if the user closes the settings', async () => {
  const { draft, models, settle, pass } = openDraft();
  draft.choose({ default_model_selection: model('two') });
  draft.close();
  await settle();
  expect(models()).toEqual(['two']);
  // Closing has already cancelled the timer and left nothing waiting, so neither more time nor a
  // second close sends the model again.
  await pass(1000);
  draft.close();
  await settle();
  expect(models()).toEqual(['two']);
});

it('a change of the default model is kept in temporary storage until the change has been saved', async () => {
  const { draft, asked, unsaved, pass } = openDraft();
  draft.choose({ default_model_selection: model('two') });
  draft.choose({ default_model_selection: model('three') });
  expect(unsaved()).toEqual(['three']);
  await pass(350);
  expect(unsaved()).toEqual(['three']);
  await asked[0]?.answer();
  expect(unsaved()).toEqual([]);
  draft.choose({ default_model_selection: model('one') });
  await draft.reload(async () => {});
  expect(unsaved()).toEqual([]);
});

it('changes of the default chat settings during a save are combined into one later save', async () => {
  const { draft, asked, models, pass, settle } = openDraft();
  draft.choose({ default_model_selection: model('two') });
  await pass(350);
  draft.choose({ default_model_selection: model('three') });
  await pass(350);
  draft.choose({ default_model_selection: model('one') });
  draft.close();
  await settle();
  expect(models()).toEqual(['two']);
  // The save of “three” was already queued behind “two”, but the choice of “one” made it outdated.
  // Once “two” is answered, “three” is skipped and “one” is sent.
  await asked[0]?.answer();
  draft.follow({ ...STORED, default_model_selection: model('two') });
  expect(models()).toEqual(['two', 'one']);
  expect(getModelId(draft.getSnapshot())).toBe('one');
  await asked[1]?.answer();
  expect(draft.getSnapshot()).toMatchObject({ isDirty: false, isSaved: true });
});

it('a change of the default chat settings that could not be saved is kept, so that the user can retry', async () => {
  const { draft, asked, models, pass } = openDraft();
  draft.choose({ default_model_selection: model('two') });
  await pass(350);
  await asked[0]?.answer(new Error('Not now.'));
  // New stored defaults that don't affect whether the draft can be saved must neither clear the
  // error nor start another save.
  draft.follow({ ...STORED });
  expect(draft.getSnapshot()).toMatchObject({ error: 'Not now.', isSaving: false, isDirty: true });
  draft.retry();
  await pass(350);
  await asked[1]?.answer();
  expect(models()).toEqual(['two', 'two']);
  expect(draft.getSnapshot()).toMatchObject({ error: null, isSaved: true });
});

it('saves nothing while the stored preferences are unknown or the chosen model is unavailable', async () => {
  const { draft, asked, pass } = openDraft({ ...STORED, isUsingFallback: true });
  draft.choose({ default_coding_agent: 'claude' });
  await pass(350);
  draft.follow({ ...STORED, providers: { ...providers, model_catalog: [] } });
  await pass(350);
  draft.close();
  expect(asked).toEqual([]);
  // The choice of “claude” has been kept all along. Now that saving has become possible, it is
  // scheduled without another choice by the user.
  draft.follow(STORED);
  await pass(350);
  expect(asked).toHaveLength(1);
});

it('restores the stored preferences on reload, and shows an error if they can’t be read', async () => {
  const { draft, asked, pass } = openDraft();
  draft.choose({ default_model_selection: model('two') });
  await draft.reload(async () => {});
  await pass(350);
  expect(asked).toEqual([]);
  expect(getModelId(draft.getSnapshot())).toBe('one');
  expect(draft.getSnapshot()).toMatchObject({ isSaving: false, isDirty: false });

  await draft.reload(() => Promise.reject(new Error('Out of order')));
  // Fallback defaults don't prove that loading works again, so the error stays until real
  // preferences arrive.
  draft.follow({ ...STORED, isUsingFallback: true });
  expect(draft.getSnapshot()).toMatchObject({ error: 'Out of order', isReloading: false });
  draft.follow(STORED);
  expect(draft.getSnapshot().error).toBeNull();
});
