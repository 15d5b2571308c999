/*
 * Draws one tab of the side panel as a single button that holds the picture or icon, the label, an
 * optional badge and a close mark. It keeps no state of its own: the parent passes `isActive` in
 * and learns of clicks and the Delete key through `onSelect` and `onClose`, so nothing looks
 * different until the parent changes the props.
 */
import { X } from 'lucide-react';
import type { ComponentType, ReactNode } from 'react';
import { type AnimatedIconProps, Icon, OverflowTooltip } from '../../kit';

export interface SidePanelTabProps {
  instanceId: string;
  label: string;
  icon: ComponentType<AnimatedIconProps>;
  badge?: ReactNode;
  /** The URL of an image that replaces the icon. */
  picture?: string | null;
  isActive: boolean;
  onSelect(): void;
  onClose(): void;
}

export function SidePanelTab({
  instanceId,
  label,
  icon: TabIcon,
  badge,
  picture,
  isActive,
  onSelect,
  onClose,
}: SidePanelTabProps) {
  return (
    <button
      type="button"
      role="tab"
      aria-selected={isActive}
      aria-keyshortcuts="Delete"
      data-side-panel-tab-instance-id={instanceId}
      onClick={onSelect}
      onKeyDown={({ key }) => {
        if (key === 'Delete') onClose();
      }}
    >
      {picture ? (
        <img
          src={picture}
          alt=""
          className="side-panel-tab__picture"
          referrerPolicy="no-referrer"
        />
      ) : (
        <TabIcon size={16} animated={false} aria-hidden />
      )}
      <OverflowTooltip label={label} className="side-panel-tab__label">
        {label}
      </OverflowTooltip>
      {badge}
      {/* Only for the mouse, because a tab can't contain another element that takes the focus. The keyboard has the
          Delete key. */}
      <span
        aria-hidden="true"
        title={`Close ${label}`}
        className="right-rail-panel__tab-close"
        onClick={(event) => {
          // The close mark lies inside the tab's button. Without this line, the click would bubble
          // up and also call `onSelect` for the tab that is being closed.
          event.stopPropagation();
          onClose();
        }}
      >
        <Icon icon={X} size={12} />
      </span>
    </button>
  );
}
