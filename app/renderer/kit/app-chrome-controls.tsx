import { ArrowLeft, ArrowRight, PanelLeft, PanelLeftOpen } from 'lucide-react';
import { Button } from './button';
import { Icon, type IconGlyph } from './icon';
import { ShortcutTooltip } from './shortcut-tooltip';

type ChromeButtonProps = {
  icon: IconGlyph;
  name: string;
  /** The text of the tooltip, if it differs from the name. */
  hint?: string;
  shortcut?: string;
  disabled: boolean;
  onClick: () => void;
};

function ChromeButton({ icon, name, hint = name, shortcut, disabled, onClick }: ChromeButtonProps) {
  return (
    <ShortcutTooltip label={hint} shortcut={shortcut}>
      <Button
        variant="ghost"
        size="icon-sm"
        aria-label={name}
        className="icon-button"
        // Uses `aria-disabled`, because a button with `disabled` would lose the keyboard focus when the user navigates
        // back to the first page.
        aria-disabled={disabled}
        onClick={disabled ? undefined : onClick}
      >
        <Icon icon={icon} />
      </Button>
    </ShortcutTooltip>
  );
}

export type AppChromeControlsProps = {
  /** Whether the sidebar is collapsed. */
  collapsed: boolean;
  collapseDisabled?: boolean;
  /** The shortcut for collapsing the sidebar, formatted for this operating system, such as "Ctrl+B". */
  collapseShortcut?: string;
  onToggleCollapsed: () => void;
  onNavigateBack: () => void;
  onNavigateForward: () => void;
  canNavigateBack?: boolean;
  canNavigateForward?: boolean;
};

/** The buttons for toggling the sidebar, and for going back and forward. */
export function AppChromeControls({
  collapsed,
  collapseDisabled = false,
  collapseShortcut,
  onToggleCollapsed,
  onNavigateBack,
  onNavigateForward,
  canNavigateBack = false,
  canNavigateForward = false,
}: AppChromeControlsProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is only meant for forms
    <div role="group" aria-label="Sidebar and history controls" className="chrome-controls">
      <ChromeButton
        icon={collapsed ? PanelLeftOpen : PanelLeft}
        name={collapsed ? 'Show sidebar' : 'Collapse sidebar'}
        hint={collapseDisabled ? 'Sidebar stays open in Settings' : undefined}
        shortcut={collapseDisabled ? undefined : collapseShortcut}
        disabled={collapseDisabled}
        onClick={onToggleCollapsed}
      />
      <ChromeButton
        icon={ArrowLeft}
        name="Back"
        disabled={!canNavigateBack}
        onClick={onNavigateBack}
      />
      <ChromeButton
        icon={ArrowRight}
        name="Forward"
        disabled={!canNavigateForward}
        onClick={onNavigateForward}
      />
    </div>
  );
}
