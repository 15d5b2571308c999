import { ArrowLeft, ArrowRight, ExternalLink, RotateCw } from 'lucide-react';
import { type ComponentProps, type ReactNode, type Ref, useRef, useState } from 'react';
import { normalizeAndValidateBrowserUrl } from '../../../features/browser-workspace/contract/browser-url';
import type { BrowserTab } from '../../../features/browser-workspace/contract/browser-workspace';
import { BusyRing } from '../../identity/busy-ring';
import { Button, Icon, ShortcutTooltip } from '../../kit';
import { usePlatform } from '../../services/platform/platform-provider';
import { normalizeAddressInput } from './address-input';
import type { BrowserWorkspaceController } from './browser-workspace-controller';
import type { useBrowserTabActionStatus } from './use-tab-request';

interface BarButtonProps extends Pick<ComponentProps<typeof Button>, 'aria-pressed'> {
  label: string;
  disabled: boolean;
  onClick(): void;
  children: ReactNode;
}

export const BrowserBarButton = ({ label, children, ...button }: BarButtonProps) => (
  <ShortcutTooltip label={label}>
    <Button variant="ghost" size="icon-sm" aria-label={label} className="icon-button" {...button}>
      {children}
    </Button>
  </ShortcutTooltip>
);

interface Typed {
  text: string;
  tabId: string | undefined;
  /** The URL that the tab had when the user began to edit the address. */
  url: string;
}

interface AddressFieldProps {
  tab: BrowserTab | null;
  onNavigate(address: string): Promise<boolean>;
  onChange(): void;
  ref: Ref<HTMLInputElement>;
}

/** The address field, which shows the tab's URL. Typed text stays in the field until the tab opens that address. */
function AddressField({ tab, onNavigate, onChange, ref }: AddressFieldProps) {
  const [typed, setTyped] = useState<Typed | null>(null);
  const [isFocused, setIsFocused] = useState(false);
  const url = tab?.url ?? '';
  const isTyping = typed?.tabId === tab?.tabId && (isFocused || typed?.url === url);
  const displayedText = typed && isTyping ? typed.text : url;
  const wasSent = useRef(false);

  async function submit() {
    const submitted = typed;
    const hasGone = await onNavigate(normalizeAddressInput(displayedText));
    if (hasGone) setTyped((current) => (current === submitted ? null : current));
  }
  return (
    <form
      className="browser-bar__address"
      onSubmit={(event) => {
        event.preventDefault();
        wasSent.current = true;
        void submit();
      }}
    >
      <input
        ref={ref}
        className="browser-address"
        aria-label="Address"
        placeholder="Search Google or enter a URL"
        inputMode="url"
        autoComplete="off"
        spellCheck={false}
        disabled={!tab}
        value={displayedText}
        onChange={({ target }) => {
          wasSent.current = false;
          setTyped({ text: target.value, tabId: tab?.tabId, url });
          onChange();
        }}
        onKeyDown={({ key }) => {
          if (key === 'Escape') setTyped(null);
        }}
        onFocus={({ target }) => {
          // Discards text that was typed for an earlier page. Otherwise, it would reappear when the field gets the
          // focus.
          if (!isTyping) setTyped(null);
          setIsFocused(true);
          target.select();
        }}
        onClick={({ currentTarget }) => {
          // After an address was submitted, a click selects all of it, so that the user can replace it while the page
          // is loading.
          if (wasSent.current) currentTarget.select();
          wasSent.current = false;
        }}
        onBlur={() => setIsFocused(false)}
      />
    </form>
  );
}

interface BrowserBarProps {
  browser: BrowserWorkspaceController;
  tab: BrowserTab | null;
  request: ReturnType<typeof useBrowserTabActionStatus>;
  addressRef: Ref<HTMLInputElement>;
  /** Called when the tab has opened the typed address. */
  onArrival(): void;
  /** Additional buttons in the toolbar. */
  children?: ReactNode;
}

/** The toolbar of the built-in browser, with the address field. */
export function BrowserBar(props: BrowserBarProps) {
  const { browser, tab, request, addressRef, onArrival, children } = props;
  const { trackRequest, isUnderWay, forget } = request;
  const { openExternal } = usePlatform();
  const externalUrl = tab && normalizeAndValidateBrowserUrl(tab.url).url;
  return (
    <div className="browser-bar">
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset is only meant for forms */}
      <div role="group" aria-label="Browser history" className="browser-bar__history">
        <BrowserBarButton
          label="Go back"
          disabled={!tab?.canGoBack}
          onClick={() => tab && void browser.goBack(tab.tabId)}
        >
          <Icon icon={ArrowLeft} />
        </BrowserBarButton>
        <BrowserBarButton
          label="Go forward"
          disabled={!tab?.canGoForward}
          onClick={() => tab && void browser.goForward(tab.tabId)}
        >
          <Icon icon={ArrowRight} />
        </BrowserBarButton>
      </div>
      <BrowserBarButton
        label="Refresh page"
        disabled={!tab}
        onClick={() => tab && void trackRequest(browser.refreshTab(tab.tabId))}
      >
        {isUnderWay || tab?.isLoading ? <BusyRing size={16} /> : <Icon icon={RotateCw} />}
      </BrowserBarButton>
      {children}
      <AddressField
        ref={addressRef}
        tab={tab}
        onNavigate={async (address) => {
          if (tab === null) return false;
          const hasArrived = await trackRequest(browser.navigateTab(tab.tabId, address));
          if (hasArrived) onArrival();
          return hasArrived;
        }}
        onChange={forget}
      />
      <BrowserBarButton
        label="Open in system browser"
        disabled={!externalUrl}
        onClick={() => externalUrl && openExternal(externalUrl)}
      >
        <Icon icon={ExternalLink} />
      </BrowserBarButton>
    </div>
  );
}
