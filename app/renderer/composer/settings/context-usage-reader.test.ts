/*
 * Checks how ContextUsageReader merges token counts from two sources: replies to its own requests
 * and updates from running turns. The stubbed service holds each request open until the test
 * answers it, so refreshes and updates can be placed at exact moments while a request is running.
 * The readers here all belong to conversation c1, and the last estimate of a conversation is kept
 * outside the reader, so a new reader can start with a number from an earlier test.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { createServiceResponse, stubCloudService } from '../../services/cloud/service-fixture';
import { ContextUsageReader } from './context-usage-reader';

const MODEL = { provider: 'openai', model_id: 'gpt' };
const OTHER_MODEL = { provider: 'openai', model_id: 'gpt-mini' };
const tokens = (total_tokens: number) => ({ total_tokens, context_window_tokens: 2000 });

/** Creates a reader whose requests are answered when the test calls `answer`. */
function createReader() {
  // Resolvers of the requests that are still open, oldest first. Each call of `answer` takes one,
  // so replies go out in the order the requests came in.
  const answers: ((total: number) => void)[] = [];
  const { sent } = stubCloudService(
    () =>
      new Promise((resolve) =>
        answers.push((total) => resolve({ estimate: tokens(total), compacted: true })),
      ),
  );
  const reader = new ContextUsageReader('c1');
  const answer = async (total: number) => {
    // A refresh sends its request only in a later microtask, so there may be nothing to answer
    // yet.
    await vi.waitFor(() => expect(answers).not.toHaveLength(0));
    answers.shift()?.(total);
  };
  return { reader, sent, answer, shown: () => reader.getSnapshot().estimate?.total_tokens };
}

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

it('while the context usage is being refreshed, combines all further refreshes into one request', async () => {
  const { reader, sent, answer, shown } = createReader();
  const first = reader.refresh(MODEL);
  // The first read hasn't begun, so this call simply joins it and asks for no repetition.
  expect(reader.refresh(MODEL)).toBe(first);
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  // Now the request is on its way and may miss recent changes. Both calls set the same flag, which
  // leads to one more pass of the loop: two requests in total, and the reply of 200 is shown.
  reader.refresh(MODEL);
  reader.refresh(MODEL);
  await answer(100);
  await answer(200);
  await first;
  expect([sent.length, shown()]).toEqual([2, 200]);
  // Only an update from a turn raises the notice. A reply that says `compacted` changes that field
  // alone.
  expect(reader.getSnapshot()).toMatchObject({ compacted: true, compactionNoticePending: false });
});

it('the context usage of the previous model is ignored if the user switches models during the request', async () => {
  const { reader, answer, shown } = createReader();
  const former = reader.refresh(MODEL);
  await answer(100);
  // Another model has another key, so this call starts its own read instead of joining the former
  // one.
  const current = reader.refresh(OTHER_MODEL);
  await answer(200);
  await Promise.all([former, current]);
  expect(shown()).toBe(200);
});

it('the requested context usage is ignored if a newer value arrives during the request', async () => {
  const { reader, sent, answer, shown } = createReader();
  const read = reader.refresh(MODEL);
  // The reader notes the turn revision just before it sends. If the update came earlier, revision
  // 3 would be noted and the reply of 100 would be accepted.
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  reader.applyUpdate({ estimate: tokens(900), compacted: false, turnRevision: 3 });
  // The request was sent at revision null, but the reader now holds 3, so this reply is dropped.
  await answer(100);
  await read;
  // Revision 2 is not above 3, so the update is outdated and 900 stays.
  reader.applyUpdate({ estimate: tokens(500), compacted: false, turnRevision: 2 });
  expect(shown()).toBe(900);
});

it("a refresh of the chat's token count must be repeated if the cloud service is unavailable, but not if the service refuses the request", async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Read anew for each request, so changing it affects the next refresh.
  let status = 503;
  stubCloudService(() => createServiceResponse({}, status));
  const reader = new ContextUsageReader('c1');
  expect(await reader.refresh(MODEL)).toBe(false);
  status = 404;
  expect(await reader.refresh(MODEL)).toBe(true);
});

it('when earlier messages are summarized, the user is notified and the last known number of tokens is kept', () => {
  const { reader } = createReader();
  // An update without a revision is applied in any case. It also replaces an estimate left over
  // from an earlier test, which the next update would otherwise keep.
  reader.applyUpdate({ estimate: tokens(1900), compacted: false, turnRevision: null });
  reader.applyUpdate({ estimate: tokens(10), compacted: true, turnRevision: 4 });
  expect(reader.getSnapshot()).toEqual({
    estimate: tokens(1900),
    compacted: true,
    turnRevision: 4,
    compactionNoticePending: true,
  });
});
