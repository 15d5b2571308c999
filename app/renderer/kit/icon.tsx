import type { ComponentType, SVGAttributes } from 'react';

/** An icon from the icon set, or a logo such as `GitHubLogo`. */
export type IconGlyph = ComponentType<
  SVGAttributes<SVGSVGElement> & { size?: number | string; color?: string }
>;

export const iconSizes = { xs: 12, sm: 16, md: 16, lg: 20, xl: 24 } as const;

export type IconProps = Omit<SVGAttributes<SVGSVGElement>, 'stroke'> & {
  icon: IconGlyph;
  size?: number;
  /** The width of the lines. */
  stroke?: number;
  color?: string;
};

export function Icon({ icon: Glyph, size = 16, stroke = 1.75, ...attributes }: IconProps) {
  const hasLabel = attributes['aria-label'] !== undefined || attributes['aria-labelledby'];
  return (
    <Glyph
      size={size}
      strokeWidth={stroke}
      aria-hidden={hasLabel ? undefined : true}
      {...attributes}
    />
  );
}
