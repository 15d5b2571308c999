import {
  billingApi,
  type CouponBenefit,
  type CouponResult,
} from '../../account/billing/billing-api';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import { ApiResponseError } from '../../services/session/api-error';
import { createSnapshotStore } from '../../services/snapshot-store';
import { runLater } from '../run-later';
import { formatCouponAmount } from './dollars';

/** The status codes with which the service rejects a request id. Another attempt then needs a new id. */
const REJECTED_STATUS_CODES = [409, 422];

interface CouponRedemption {
  text: string;
  isSubmitting: boolean;
  /** Whether the service has accepted the code, and is still processing it. */
  isPending: boolean;
  error: string | null;
  success: string | null;
}

const benefitText = (benefit: CouponBenefit) =>
  benefit.type === 'wallet_credit'
    ? `${formatCouponAmount(benefit.amount_usd)} in Vostrel credits has been added to your account.`
    : `Your ${benefit.windows.join(' and ')} usage has been reset.`;

/** Redeems coupons. All requests for a code have the same id, so that the service redeems it only once. */
export function createCouponRedemptionStore(onRedeemed: () => void) {
  const { getSnapshot, subscribe, publish } = createSnapshotStore<CouponRedemption>({
    text: '',
    isSubmitting: false,
    isPending: false,
    error: null,
    success: null,
  });
  const change = (changes: Partial<CouponRedemption>) =>
    publish((current) => ({ ...current, ...changes }));
  /**
   * The last coupon code that was sent, with the id of its request. Until the service has accepted or rejected the
   * code, further attempts use the same id.
   */
  let attempt: { code: string; requestId: string } | null = null;
  let cancelNextCheck = () => {};
  let isOpen = false;

  function handleResult(result: CouponResult, checkAgain: () => void, pollInterval?: number): void {
    if (result.status === 'pending') {
      change({ isPending: true });
      if (pollInterval) cancelNextCheck = runLater(pollInterval, checkAgain);
    } else if (result.status === 'applied') {
      attempt = null;
      change({ isPending: false, text: '', success: benefitText(result.benefit) });
      onRedeemed();
    } else {
      throw new Error('Could not confirm your coupon. Check again.');
    }
  }

  async function submit(pollInterval?: number): Promise<void> {
    const { text, isSubmitting } = getSnapshot();
    const code = text.trim().toUpperCase();
    if (!code || isSubmitting) return;
    cancelNextCheck();
    if (attempt?.code !== code) attempt = { code, requestId: crypto.randomUUID() };
    change({ isSubmitting: true, error: null, success: null });
    try {
      const result = await billingApi.redeemCoupon(code, attempt.requestId);
      if (isOpen) handleResult(result, () => void submit(pollInterval), pollInterval);
    } catch (failure) {
      if (failure instanceof ApiResponseError && REJECTED_STATUS_CODES.includes(failure.status)) {
        attempt = null;
        change({ isPending: false });
      }
      change({ error: getFailureMessage(failure, 'Could not redeem coupon. Try again.') });
    }
    change({ isSubmitting: false });
  }

  return {
    getSnapshot,
    subscribe,
    submit,
    write: (text: string) => change({ text, error: null, success: null }),
    /**
     * Call this when the form opens, and the returned function when it closes. A pending coupon is only checked while
     * the form is open.
     */
    open(): () => void {
      isOpen = true;
      return () => {
        isOpen = false;
        cancelNextCheck();
      };
    },
  };
}
