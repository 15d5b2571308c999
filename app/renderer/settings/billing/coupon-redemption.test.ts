/*
 * Runs the coupon store against a stubbed service with fake timers. Each test first fills answers,
 * from which the stub takes one per request, then drives the store as the form would and looks at
 * its snapshot or at the requests in sent.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createServiceResponse, stubCloudService } from '../../services/cloud/service-fixture';
import { createCouponRedemptionStore } from './coupon-redemption';

const PENDING = { status: 'pending' };
const APPLIED = { status: 'applied', benefit: { type: 'wallet_credit', amount_usd: '12.5' } };
const RESET = {
  status: 'applied',
  benefit: { type: 'usage_reset', windows: ['daily', 'weekly'] },
};
/** The responses of the service, in the order in which they are returned. */
let answers: unknown[];
let sent: ReturnType<typeof stubCloudService>['sent'];
const onRedeemed = vi.fn();

beforeEach(() => {
  vi.useFakeTimers();
  onRedeemed.mockClear();
  // The stub reads answers when a request arrives, so a test can assign them after this setup.
  // They are not reset here.
  ({ sent } = stubCloudService(() => answers.shift()));
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

function openForm() {
  const redemption = createCouponRedemptionStore(onRedeemed);
  const leave = redemption.open();
  // The promise covers only this request. Later checks start from a timer and need the clock to be
  // advanced.
  const redeem = (text: string, interval?: number) => {
    redemption.write(text);
    return redemption.submit(interval);
  };
  return { ...redemption, leave, redeem };
}

/**
 * Request IDs are random, so they are numbered in order of first appearance: "ONE 2" is code ONE
 * with the second distinct ID.
 */
const requests = () => {
  const bodies = sent.map(({ body }) => body as { code: string; request_id: string });
  const ids = [...new Set(bodies.map(({ request_id }) => request_id))];
  return bodies.map(({ code, request_id }) => `${code} ${ids.indexOf(request_id) + 1}`);
};

it('a coupon request is repeated as long as the service reports the coupon as pending', async () => {
  answers = [PENDING, PENDING, APPLIED];
  const form = openForm();
  await form.redeem(' welcome ', 5000);
  expect(form.getSnapshot()).toMatchObject({ isPending: true, isSubmitting: false });
  await vi.advanceTimersByTimeAsync(5000);
  expect(onRedeemed).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(5000);
  expect(requests()).toEqual(['WELCOME 1', 'WELCOME 1', 'WELCOME 1']);
  expect(onRedeemed).toHaveBeenCalledOnce();
  expect(form.getSnapshot()).toMatchObject({
    isPending: false,
    text: '',
    success: '$12.50 in Vostrel credits has been added to your account.',
  });
});

it('sends the same request id for a coupon code until the service rejects that id', async () => {
  const refusal = (status: number) =>
    createServiceResponse({ error: { message: `No: ${status}` } }, status);
  // The 500 and the unknown status keep the ID, so the third request still has ID 1. The 409 and
  // the 422 each discard it, which leads to IDs 2 and 3. The last 500 keeps ID 3, but the new code
  // gets ID 4.
  answers = [refusal(500), { status: 'lost' }, refusal(409), refusal(422), refusal(500), RESET];
  const form = openForm();
  await form.redeem('one');
  expect(form.getSnapshot().error).toBe('No: 500');
  await form.redeem('one');
  expect(form.getSnapshot().error).toBe('Could not confirm your coupon. Check again.');
  await form.redeem('one');
  await form.redeem('one');
  await form.redeem('one');
  await form.redeem('two');
  expect(requests()).toEqual(['ONE 1', 'ONE 1', 'ONE 1', 'ONE 2', 'ONE 3', 'TWO 4']);
  expect(form.getSnapshot().success).toBe('Your daily and weekly usage has been reset.');
});

it('stops checking whether the coupon was redeemed when the form is closed', async () => {
  answers = [PENDING, PENDING];
  const form = openForm();
  await form.redeem('one', 5000);
  form.leave();
  // Long enough for several checks at 5 seconds each, had leaving not cancelled them.
  await vi.advanceTimersByTimeAsync(20_000);
  const other = openForm();
  // Not awaited yet, so that the form closes during the request. The pending answer then arrives
  // at a closed form and schedules nothing, which leaves one request per form.
  const redeemed = other.redeem('one', 5000);
  other.leave();
  await redeemed;
  await vi.advanceTimersByTimeAsync(20_000);
  expect(sent).toHaveLength(2);
});
