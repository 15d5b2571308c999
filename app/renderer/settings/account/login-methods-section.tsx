/*
 * Shows which login methods the service offers and which of them are linked to the account. A
 * store created once per mounted section holds this state and does the connecting, while the
 * components only render its snapshot and pass clicks back. The store is followed only while the
 * section is active.
 */
import { Check, LoaderCircle } from 'lucide-react';
import { type ReactNode, useEffect, useState, useSyncExternalStore } from 'react';
import type { AuthErrorProvider } from '../../../shared/auth-error';
import { Button, ErrorBanner, GitHubLogo, GoogleLogo, Icon } from '../../kit';
import { isServiceOnThisComputer } from '../../services/session/window-settings';
import { SettingRow, SettingsBlock } from '../section-layout';
import { createLoginMethodStore, type KnownMethods, loginMethodNames } from './login-methods';

/**
 * The order here is the order on the page. Entries that the service doesn't offer are filtered out
 * later.
 */
const loginMethodOptions: { id: AuthErrorProvider; logo: ReactNode }[] = [
  { id: 'github', logo: <GitHubLogo size={20} /> },
  { id: 'google', logo: <GoogleLogo size={20} /> },
];

const DESCRIPTION = 'Connect a method while signed in to use it the next time you log in.';
/**
 * Added after the general description only if the service runs on this computer.
 */
const LOCAL_LOGIN =
  'On this computer, login methods don’t give Vostrel access to GitHub or Google. To store code on GitHub, connect it under Code Backup.';

/** Lists the login methods that the service offers. Those that aren't connected have a button. */
function Methods({
  known,
  connecting,
  onConnect,
}: {
  known: KnownMethods;
  /**
   * The method being connected, or null. While it is set, all Connect buttons are disabled: with
   * 'github', that row reads "Connecting…" and an unlinked Google row gives finishing GitHub as
   * the reason it is blocked.
   */
  connecting: AuthErrorProvider | null;
  onConnect(provider: AuthErrorProvider): void;
}) {
  const offered = loginMethodOptions.filter(({ id }) => known.offered[id]);
  if (offered.length === 0) return <p>No login methods are currently available.</p>;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is only meant for forms
    <div role="group" aria-label="Login methods">
      {offered.map(({ id, logo }) => (
        <SettingRow key={id} mark={logo} title={loginMethodNames[id]}>
          {known.linked[id] ? (
            <span className="login-methods__note">
              <Icon icon={Check} className="login-methods__check" />
              Connected
            </span>
          ) : (
            <Button
              variant="outline"
              size="sm"
              aria-label={`Connect ${loginMethodNames[id]}`}
              disabled={connecting !== null}
              disabledReason={
                connecting
                  ? `Finish connecting ${loginMethodNames[connecting]} in your browser first`
                  : undefined
              }
              onClick={() => onConnect(id)}
            >
              {connecting === id ? 'Connecting…' : 'Connect'}
            </Button>
          )}
        </SettingRow>
      ))}
    </div>
  );
}

/** Lists the login methods of the account, and lets the user connect further ones. */
export function LoginMethodsSection({ active, email = '' }: { active: boolean; email?: string }) {
  // Created on the first render with the email of that moment, and reused afterwards. Its
  // functions are passed on detached from the object, so they must not rely on `this`.
  const [methods] = useState(() => createLoginMethodStore(email));
  const { known, error, connecting } = useSyncExternalStore(methods.subscribe, methods.getSnapshot);
  useEffect(() => {
    // The result of `follow` becomes the effect's cleanup, which React runs when the section turns
    // inactive or unmounts.
    if (active) return methods.follow();
  }, [active, methods]);
  // An error doesn't hide methods that are already known: the banner then appears above the list.
  // The checking note shows only while there is neither a list nor an error.
  return (
    <SettingsBlock
      title="Login methods"
      description={isServiceOnThisComputer ? `${DESCRIPTION} ${LOCAL_LOGIN}` : DESCRIPTION}
    >
      {error && <ErrorBanner title={error} action={{ label: 'Retry', onClick: methods.retry }} />}
      {known && <Methods {...{ known, connecting }} onConnect={methods.connect} />}
      {!known && !error && (
        <p role="status" className="login-methods__note">
          <Icon icon={LoaderCircle} className="is-spinning" />
          Checking login methods…
        </p>
      )}
    </SettingsBlock>
  );
}
