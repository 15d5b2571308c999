import { afterEach, expect, it, vi } from 'vitest';
import { reply, stubService } from '../../services/cloud/service-fixture';
import { ContextUsageReader } from './context-usage-reader';

const MODEL = { provider: 'openai', model_id: 'gpt' };
const OTHER_MODEL = { provider: 'openai', model_id: 'gpt-mini' };
const tokens = (total_tokens: number) => ({ total_tokens, context_window_tokens: 2000 });

/** The service answers when the test says so. */
function followed() {
  const answers: ((total: number) => void)[] = [];
  const { sent } = stubService(
    () =>
      new Promise((resolve) =>
        answers.push((total) => resolve({ estimate: tokens(total), compacted: true })),
      ),
  );
  const reader = new ContextUsageReader('c1');
  const answer = async (total: number) => {
    await vi.waitFor(() => expect(answers).not.toHaveLength(0));
    answers.shift()?.(total);
  };
  return { reader, sent, answer, shown: () => reader.getSnapshot().estimate?.total_tokens };
}

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

it('asks once more for all who ask while the service is being asked', async () => {
  const { reader, sent, answer, shown } = followed();
  const first = reader.refresh(MODEL);
  expect(reader.refresh(MODEL)).toBe(first);
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  reader.refresh(MODEL);
  reader.refresh(MODEL);
  await answer(100);
  await answer(200);
  await first;
  expect([sent.length, shown()]).toEqual([2, 200]);
  expect(reader.getSnapshot()).toMatchObject({ compacted: true, compactionNoticePending: false });
});

it('drops the answer for a model that the chat no longer has', async () => {
  const { reader, answer, shown } = followed();
  const former = reader.refresh(MODEL);
  await answer(100);
  const current = reader.refresh(OTHER_MODEL);
  await answer(200);
  await Promise.all([former, current]);
  expect(shown()).toBe(200);
});

it('believes the running turn rather than an answer that was asked for before', async () => {
  const { reader, sent, answer, shown } = followed();
  const read = reader.refresh(MODEL);
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  reader.hear({ estimate: tokens(900), compacted: false, turnRevision: 3 });
  await answer(100);
  await read;
  reader.hear({ estimate: tokens(500), compacted: false, turnRevision: 2 });
  expect(shown()).toBe(900);
});

it('tells a refusal from no answer at all', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  let status = 503;
  stubService(() => reply({}, status));
  const reader = new ContextUsageReader('c1');
  expect(await reader.refresh(MODEL)).toBe(false);
  status = 404;
  expect(await reader.refresh(MODEL)).toBe(true);
});

it('announces a summary, and counts on from what was known', () => {
  const { reader } = followed();
  reader.hear({ estimate: tokens(1900), compacted: false, turnRevision: null });
  reader.hear({ estimate: tokens(10), compacted: true, turnRevision: 4 });
  expect(reader.getSnapshot()).toEqual({
    estimate: tokens(1900),
    compacted: true,
    turnRevision: 4,
    compactionNoticePending: true,
  });
});
