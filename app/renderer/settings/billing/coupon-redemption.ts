import {
  billingApi,
  type CouponBenefit,
  type CouponResult,
} from '../../account/billing/billing-api';
import { failureText } from '../../services/cloud/errors/failure-text';
import { ApiResponseError } from '../../services/session/api-error';
import { createSnapshotStore } from '../../services/snapshot-store';
import { runLater } from '../run-later';
import { formatCouponAmount } from './dollars';

/** The service will not carry out this request again. */
const REFUSED = [409, 422];

interface CouponRedemption {
  text: string;
  isSubmitting: boolean;
  /** The service has taken the code, and still works on it. */
  isPending: boolean;
  error: string | null;
  success: string | null;
}

const benefitText = (benefit: CouponBenefit) =>
  benefit.type === 'wallet_credit'
    ? `${formatCouponAmount(benefit.amount_usd)} in Vostrel credits has been added to your account.`
    : `Your ${benefit.windows.join(' and ')} usage has been reset.`;

/** Redeems one code after the other, each of them once. */
export function createCouponRedemption(onRedeemed: () => void) {
  const { getSnapshot, subscribe, publish } = createSnapshotStore<CouponRedemption>({
    text: '',
    isSubmitting: false,
    isPending: false,
    error: null,
    success: null,
  });
  const change = (changes: Partial<CouponRedemption>) =>
    publish((held) => ({ ...held, ...changes }));
  /** Kept for as long as the service may still be at it. */
  let attempt: { code: string; requestId: string } | null = null;
  let dropNextCheck = () => {};
  let isOpen = false;

  function settle(result: CouponResult, checkAgain: () => void, pollInterval?: number): void {
    if (result.status === 'pending') {
      change({ isPending: true });
      if (pollInterval) dropNextCheck = runLater(pollInterval, checkAgain);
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
    dropNextCheck();
    if (attempt?.code !== code) attempt = { code, requestId: crypto.randomUUID() };
    change({ isSubmitting: true, error: null, success: null });
    try {
      const result = await billingApi.redeemCoupon(code, attempt.requestId);
      if (isOpen) settle(result, () => void submit(pollInterval), pollInterval);
    } catch (failure) {
      if (failure instanceof ApiResponseError && REFUSED.includes(failure.status)) {
        attempt = null;
        change({ isPending: false });
      }
      change({ error: failureText(failure, 'Could not redeem coupon. Try again.') });
    }
    change({ isSubmitting: false });
  }

  return {
    getSnapshot,
    subscribe,
    submit,
    write: (text: string) => change({ text, error: null, success: null }),
    /** Answers how to leave it: then nothing is asked any more. */
    open(): () => void {
      isOpen = true;
      return () => {
        isOpen = false;
        dropNextCheck();
      };
    },
  };
}
