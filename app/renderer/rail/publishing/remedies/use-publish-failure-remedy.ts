/*
 * Turns a publish error into the state of a banner: an action, sometimes a second one, and the
 * error of the action itself. The text is classified first, then `findAction` chooses by the kind
 * and by what is available, with an agent's repair as the last resort. Asynchronous actions run
 * through `attempt`, which keeps the running state and the recovery error. Once dismissed, the
 * banner stays hidden for as long as the hook is mounted.
 */
import { useState } from 'react';
import { GITHUB_CLI_WEBSITE } from '../../../../../base/common/github-addresses';
import type { BannerAction } from '../../../kit';
import type { DeploymentRun } from '../../../services/cloud/deployments/deployment-run';
import { getFailureMessage } from '../../../services/cloud/errors/failure-text';
import { platformCapabilities } from '../../../services/session/platform-capabilities';
import { isSupportChatEnabled, showSupportChat } from '../../../services/support-chat/support-chat';
import { classifyPublishFailure } from './classify-publish-failure';

/** Actions that may help after a failed publish. An action is undefined if it isn't available. */
export interface PublishFailureActions {
  /**
   * Starts a chat in which an agent repairs the published folder. Without `folder`, it uses the folder of the chat on
   * screen.
   */
  repair?(run: DeploymentRun | null, failure: string, folder?: string | null): Promise<void>;
  openSettings?(section: 'billing' | 'github-integration'): void;
  publish?(): void;
}

interface PublishFailureRemedy {
  visible: boolean;
  action?: BannerAction;
  secondaryAction?: BannerAction;
  /**
   * Why the offered action failed. The error of the publish itself isn't repeated here.
   */
  recoveryError: string | null;
  dismiss(): void;
  clearRecoveryError(): void;
}

const UPDATE_FAILED = 'Could not update GitHub access.';

const integration = () => platformCapabilities().publish.githubPublishing();

async function manageGitHubAccess(): Promise<void> {
  const answer = await integration()?.manageRepositories();
  // If there is no integration, `answer` is undefined and this fails with the general text.
  if (!answer?.success) throw new Error(answer?.error || UPDATE_FAILED);
}

/** Returns the action that is most likely to solve a failure. */
export function usePublishFailureRemedy(
  text: string,
  run: DeploymentRun | null,
  { repair, openSettings, publish }: PublishFailureActions,
): PublishFailureRemedy {
  const [isDismissed, setIsDismissed] = useState(false);
  const [isRunning, setIsRunning] = useState(false);
  const [recoveryError, setRecoveryError] = useState<string | null>(null);
  const kind = classifyPublishFailure(text);
  const canChangeAccess = Boolean(integration());
  const dismiss = () => setIsDismissed(true);

  async function attempt(fallback: string, work: () => unknown): Promise<void> {
    if (isRunning) return;
    setIsRunning(true);
    // Removes the message of an earlier attempt, so that it isn't shown while the new one runs.
    setRecoveryError(null);
    try {
      // `work` may return a promise or a plain value. Awaiting it brings a rejected promise into
      // the `catch` block.
      await work();
    } catch (error) {
      setRecoveryError(getFailureMessage(error, fallback));
    } finally {
      setIsRunning(false);
    }
  }
  const createAsyncAction = (label: string, fallback: string, work: () => unknown) => {
    const runningLabel = label === 'Fix with Agent' ? 'Opening Agent…' : 'Opening…';
    return {
      label: isRunning ? runningLabel : label,
      disabled: isRunning,
      // The promise can be dropped, because `attempt` turns failures into `recoveryError`.
      onClick: () => void attempt(fallback, work),
    };
  };
  // Undefined without `openSettings`, so checking `codeBackup` is enough below.
  const codeBackup = openSettings && {
    label: 'Open Code Backup',
    onClick: () => openSettings('github-integration'),
  };

  // The checks run from top to bottom, and a kind whose helper isn't available falls through to
  // the later ones. A `github-access` error, for example, tries the integration, then the
  // settings, then the agent.
  function findAction(): Pick<BannerAction, 'label' | 'onClick' | 'disabled'> | undefined {
    if (kind === 'billing' && openSettings) {
      return { label: 'View billing', onClick: () => openSettings('billing') };
    }
    // To connect the GitHub App, the user needs a code that only the settings show.
    if ((kind === 'integrations' || kind === 'github-auth') && codeBackup) return codeBackup;
    if ((kind === 'retry' || kind === 'github-setup') && publish) {
      const label = kind === 'retry' ? 'Try publishing again' : 'Set up GitHub App';
      return { label, onClick: publish };
    }
    if (kind === 'github-access' && canChangeAccess) {
      return createAsyncAction('Manage GitHub access', UPDATE_FAILED, manageGitHubAccess);
    }
    if (kind === 'github-access' && codeBackup) return codeBackup;
    if (kind === 'github-cli') {
      return createAsyncAction('Install GitHub CLI', 'Could not open GitHub CLI setup.', () =>
        platformCapabilities().publish.openProductionUrl(GITHUB_CLI_WEBSITE),
      );
    }
    if (kind === 'support' && isSupportChatEnabled()) {
      return { label: 'Contact support', onClick: showSupportChat };
    }
    // `wait` has no action at all, and `support` has none while the support chat is disabled.
    // Neither falls back to the agent.
    if (kind === 'wait' || kind === 'support' || !repair) return undefined;
    return createAsyncAction('Fix with Agent', 'Could not start a repair chat.', async () => {
      await repair(run, text);
      // Reached only if the repair chat has started. If `repair` fails, the banner stays visible
      // and shows the reason.
      dismiss();
    });
  }

  const action = findAction();
  // The settings are a second action only beside “Manage GitHub access”. Without the integration
  // they are already the main action and would appear twice.
  return {
    visible: !isDismissed,
    action: action && { ...action, variant: 'primary', size: 'sm' },
    secondaryAction:
      kind === 'github-access' && canChangeAccess && codeBackup
        ? { ...codeBackup, variant: 'secondary', size: 'sm' }
        : undefined,
    recoveryError,
    dismiss,
    clearRecoveryError: () => setRecoveryError(null),
  };
}
