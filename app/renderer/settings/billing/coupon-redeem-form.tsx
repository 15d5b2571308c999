/*
 * Shows the form for coupon codes on top of a redemption store that holds the text, the progress
 * and the outcome. Typing and submitting call the store, and its snapshots come back to select the
 * button's label and the banners.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { Button, ErrorBanner, Input } from '../../kit';
import { useLatestCallback } from '../../kit/use-latest-callback';
import { SettingsBlock } from '../section-layout';
import { createCouponRedemptionStore } from './coupon-redemption';

const LONGEST_CODE = 128;

export function CouponRedeemForm({
  onRedeemed,
  pollInterval,
}: {
  onRedeemed(): void;
  pollInterval?: number;
}) {
  // The store keeps the callback that it was created with, whereas onRedeemed may be a new
  // function in each render.
  const reportRedeemed = useLatestCallback(onRedeemed);
  // Created once, because another store would lose the typed text and the request ID.
  const [redemption] = useState(() => createCouponRedemptionStore(reportRedeemed));
  const { text, isSubmitting, isPending, error, success } = useSyncExternalStore(
    redemption.subscribe,
    redemption.getSnapshot,
  );
  // The effect returns the store's closing function, so unmounting also cancels a scheduled check.
  useEffect(() => redemption.open(), [redemption]);
  // The field is read-only while pending, so submitting again repeats the same code and request
  // ID.
  const action = isPending ? 'Check status' : 'Redeem';
  return (
    <SettingsBlock title="Redeem a coupon" description="Enter a code to claim its benefit.">
      <form
        className="coupon"
        onSubmit={(event) => {
          event.preventDefault();
          void redemption.submit(pollInterval);
        }}
      >
        <Input
          aria-label="Coupon code"
          placeholder="Coupon code"
          maxLength={LONGEST_CODE}
          autoComplete="off"
          spellCheck={false}
          value={text}
          readOnly={isSubmitting || isPending}
          onChange={({ target }) => redemption.write(target.value)}
        />
        <Button
          type="submit"
          variant="outline"
          disabled={isSubmitting || !text.trim()}
          disabledReason={
            isSubmitting ? 'Your coupon is being redeemed' : 'Enter a coupon code first'
          }
        >
          {isSubmitting ? 'Redeeming…' : action}
        </Button>
      </form>
      {isPending && <ErrorBanner tone="info" loading title="Your coupon is processing…" />}
      {error && <ErrorBanner title={error} />}
      {success && <ErrorBanner tone="success" title={success} />}
    </SettingsBlock>
  );
}
