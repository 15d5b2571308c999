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

/** The status codes with which the service refuses a request ID. The next attempt then needs a new one. */
const REJECTED_STATUS_CODES = [409, 422];

interface CouponRedemption {
  text: string;
  isSubmitting: boolean;
  /** Whether the service is still processing the coupon. */
  isPending: boolean;
  error: string | null;
  success: string | null;
}

const benefitText = (benefit: CouponBenefit) =>
  benefit.type === 'wallet_credit'
    ? `${formatCouponAmount(benefit.amount_usd)} in Vostrel credits has been added to your account.`
    : `Your ${benefit.windows.join(' and ')} usage has been reset.`;

/** Redeems coupons. Repeated requests for a code have the same ID, so that the service redeems it only once. */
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
   * The last coupon code that was sent, and its request ID. The ID is used again until the service has accepted or
   * refused the code.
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
     * Must be called when the form opens. The returned function must be called when it closes, because a pending coupon
     * is only checked while the form is open.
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
