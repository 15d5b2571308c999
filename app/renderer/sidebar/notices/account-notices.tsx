/*
 * Builds the account's notices and hands them all to `SidebarNoticeStack`, with an empty value in
 * place of a notice whose data or condition is missing. The invitation banner is always an
 * element, so its presence says nothing; `hasInvitation` is passed beside it and follows what the
 * banner reports.
 */
import { useState } from 'react';
import { AiProviderNudge } from '../../account/nudges/ai-provider-nudge';
import type { AccountNudges } from '../../account/nudges/use-account-nudges';
import { SidebarInvitationBanner } from '../../projects/invitations/sidebar-invitation-banner';
import { FreePlanWelcomeNudge, LowCreditsNudge } from './nudges';
import { SidebarNoticeStack } from './sidebar-notice-stack';
import { useUsageLimitNotice } from './use-low-usage-notice';

/** The notices about the account's plan, usage, invitations and AI providers. */
export function AccountNotices({ userId, nudges }: { userId: string; nudges: AccountNudges }) {
  // The invitation banner is always rendered, and reports whether there are any invitations.
  const [hasInvitation, setHasInvitation] = useState(false);
  // The card below needs the notice and the dismiss function from this same hook, not
  // `nudges.lowUsageNotice`, which is only its input.
  const { lowUsageNotice, dismissLowUsage } = useUsageLimitNotice(userId, nudges.lowUsageNotice);
  // `lowUsageActions` serves two notices. Without its `onAddAi`, the AI provider notice is left
  // out, as its button would have nothing to call.
  const { freePlanWelcome, lowUsageActions } = nudges;
  return (
    <SidebarNoticeStack
      welcome={freePlanWelcome && <FreePlanWelcomeNudge {...freePlanWelcome} />}
      usage={
        lowUsageNotice && (
          <LowCreditsNudge
            notice={lowUsageNotice}
            actions={lowUsageActions}
            onDismiss={dismissLowUsage}
          />
        )
      }
      invitation={<SidebarInvitationBanner onVisibilityChange={setHasInvitation} />}
      hasInvitation={hasInvitation}
      aiTool={
        nudges.showAiCreditsNudge &&
        lowUsageActions.onAddAi && (
          <AiProviderNudge
            onConnect={lowUsageActions.onAddAi}
            onDismiss={nudges.onDismissAiCreditsNudge}
          />
        )
      }
    />
  );
}
