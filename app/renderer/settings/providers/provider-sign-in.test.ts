/*
 * Drives the sign-in store with requests that the tests answer by hand, so that answers can come
 * late, out of order or not at all. `begin` creates the store and subscribes to it, which starts
 * the first status read, and `somethingHappens` plays the part of an outside event. Timers are
 * fake, so retry delays pass at once. After an answer, `settle` has to run before the state is
 * checked.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createProviderSignInStore } from './provider-sign-in';

interface Status {
  connected: boolean;
  connectionError?: string;
}

const ON: Status = { connected: true };
const OFF: Status = { connected: false };

function createFakeRequests() {
  const asked: { name: string; answer(status: Status): void; fail(message: string): void }[] = [];
  const ask = (name: string) => () =>
    new Promise<Status>((resolve, reject) => {
      // Stores the promise's own functions, so each request stays open until a test answers it or
      // makes it fail.
      asked.push({ name, answer: resolve, fail: (message) => reject(new Error(message)) });
    });
  const family = { status: ask('status'), connect: ask('connect'), disconnect: ask('disconnect') };
  const last = (name: string) => {
    // Retries and events ask for the same thing again, so the newest request with this name is the
    // one to answer.
    const found = asked.findLast((question) => question.name === name);
    if (!found) throw new Error(`Nobody asked for ${name}.`);
    return found;
  };
  return { asked, family, last };
}

let played: ReturnType<typeof createFakeRequests>;
let somethingHappens: () => void;
const onChanged = vi.fn(async () => {});

function begin() {
  const signIn = createProviderSignInStore<Status>(
    played.family,
    {
      name: 'Some',
      cancelled: 'Canceled.',
      describeFailure: (step, failure) => `${step}: ${(failure as Error).message}`,
      retryDelays: [250, 500],
      listen(read) {
        somethingHappens = read;
        return () => {};
      },
    },
    onChanged,
  );
  return { ...signIn, end: signIn.subscribe(() => {}) };
}

/**
 * Advancing by zero milliseconds lets waiting promise callbacks run without reaching the retry
 * delays.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  played = createFakeRequests();
  onChanged.mockReset().mockResolvedValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

it('shows the account as connected as soon as the status says so, even if the sign-in request fails later', async () => {
  const { getSnapshot, toggle } = begin();
  played.last('status').answer(OFF);
  await settle();
  void toggle();
  // Causes a second status read while the connect request is still open. Its connected answer ends
  // the sign-in and starts a new operation number, so the failure of the connect request further
  // down is ignored.
  somethingHappens();
  played.last('status').answer(ON);
  await settle();
  expect(getSnapshot()).toMatchObject({ busy: null, status: ON, error: null });
  expect(onChanged).toHaveBeenCalledOnce();

  played.last('connect').fail('Too late.');
  await settle();
  expect(getSnapshot()).toMatchObject({ status: ON, error: null });
});

it('shows the account as disconnected after the user has canceled the sign-in, even if the sign-in succeeds later', async () => {
  const { getSnapshot, toggle } = begin();
  void toggle();
  // The second toggle finds a sign-in in progress and no connected account, so it sends a
  // disconnect request as a cancellation. The answer to the connect request now belongs to an
  // earlier operation and is dropped.
  void toggle();
  expect(getSnapshot().busy).toBe('disconnect');
  played.last('connect').answer(ON);
  await settle();
  expect(getSnapshot()).toMatchObject({ busy: 'disconnect', status: null });
  played.last('disconnect').answer(OFF);
  await settle();
  expect(getSnapshot()).toMatchObject({ busy: null, status: OFF, error: 'Canceled.' });
});

it('if connecting a provider account fails, the status of the account is requested again', async () => {
  const { getSnapshot, toggle } = begin();
  void toggle();
  played.last('connect').fail('The runtime is away.');
  await settle();
  expect(getSnapshot()).toMatchObject({ busy: null, error: 'connect: The runtime is away.' });
  // The store sent this status request by itself after the failure. The answer updates the status
  // but keeps the error, so the user can still see what went wrong.
  played.last('status').answer(ON);
  await settle();
  expect(getSnapshot()).toMatchObject({ status: ON, error: 'connect: The runtime is away.' });
});

it('a request for the status of a provider account is retried at most twice', async () => {
  const { getSnapshot, end } = begin();
  // The first attempt fails, the second follows after 250 ms and the third after another 500 ms.
  // The wait of 10 seconds shows that there is no fourth.
  for (const delay of [250, 500, 10_000]) {
    played.last('status').fail('Away.');
    await vi.advanceTimersByTimeAsync(delay);
  }
  expect(played.asked).toHaveLength(3);
  expect(getSnapshot()).toMatchObject({ status: null, hasStatusRequestFailed: true });

  somethingHappens();
  played.last('status').answer(ON);
  await settle();
  expect(getSnapshot()).toMatchObject({ status: ON, hasStatusRequestFailed: false });

  somethingHappens();
  // Unsubscribing while a read is open makes its answer outdated, so the status stays `ON`
  // although `OFF` arrives afterwards.
  end();
  played.last('status').answer(OFF);
  await settle();
  expect(getSnapshot().status).toBe(ON);
});

it('canceling a connection check doesn’t disconnect the provider account', async () => {
  const { getSnapshot, recheck, toggle } = begin();
  played.last('status').answer(ON);
  await settle();
  void recheck();
  // During a recheck, a toggle only starts a new operation number and sends no request. The late
  // answer with the connection error is therefore ignored, and no "disconnect" appears among the
  // requests.
  void toggle();
  expect(getSnapshot().busy).toBeNull();
  played.last('status').answer({ ...ON, connectionError: 'No credits.' });
  await settle();
  expect(getSnapshot().status).toBe(ON);
  expect(played.asked.map(({ name }) => name)).toEqual(['status', 'status']);
});
