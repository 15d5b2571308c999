import { useAnimatedIconHover } from '../../kit';
import type { RightRailTabDefinition } from '../right-rail-tabs';

/** A button that opens a tool in a new tab. */
function ToolOption({
  tool: { label, tabLabel = label, description, icon: ToolIcon },
  onChoose,
}: {
  tool: RightRailTabDefinition;
  onChoose(): void;
}) {
  const { ref, hoverProps } = useAnimatedIconHover();
  return (
    <button
      type="button"
      className="tool-picker__option"
      onClick={onChoose}
      onFocus={hoverProps.onMouseEnter}
      onBlur={hoverProps.onMouseLeave}
      {...hoverProps}
    >
      <ToolIcon ref={ref} size={16} aria-hidden />
      <span>{tabLabel}</span>
      <small>{description}</small>
    </button>
  );
}

/** Lets the user choose the tool for a new tab of the panel. */
export function ToolPicker({
  tools,
  onChoose,
}: {
  tools: readonly RightRailTabDefinition[];
  onChoose(tool: RightRailTabDefinition): void;
}) {
  return (
    <div className="tool-picker">
      {tools.map((tool) => (
        <ToolOption key={tool.id} tool={tool} onChoose={() => onChoose(tool)} />
      ))}
    </div>
  );
}
