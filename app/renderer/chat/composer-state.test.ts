/*
 * Overrides a baseline of an empty, fully loaded chat with one fact per row, so each row shows on
 * its own which fact makes deriveComposerState withhold the landing page, while the empty override
 * shows the page itself.
 */
import { expect, it } from 'vitest';
import { deriveComposerState, type PageFacts } from './composer-state';

const FACTS: PageFacts = {
  pageError: null,
  loadError: null,
  dismissedError: null,
  isLoading: false,
  isUnread: false,
  isActorActive: false,
  isActorStopping: false,
  rowCount: 0,
  areModelsKnown: true,
  hasUsableModel: true,
};

it.each<[string, Partial<PageFacts>, boolean]>([
  ['is known to be empty', {}, true],
  ['is still loading', { isLoading: true }, false],
  ['could not be read', { isUnread: true }, false],
  ['has messages', { rowCount: 1 }, false],
])('determines whether to show the landing page for a chat that %s: %o', (_, facts, isNew) => {
  expect(deriveComposerState({ ...FACTS, ...facts }).showChatLanding).toBe(isNew);
});
