/*
 * Shows the design tokens as swatches, colored text and lines in each type size. The lists hold
 * only names, and the styles refer to the CSS variables of those names, so the samples follow
 * whatever values the style sheets currently set.
 */
import { ComponentSample, State } from './specimen';

/**
 * Each entry must match a CSS variable without its leading dashes: "chrome" is drawn with
 * `var(--chrome)`.
 */
const surfaces = ['chrome', 'background', 'inset', 'popover', 'hover', 'selected', 'pressed'];
const colors = [
  'primary',
  'accent',
  'error',
  'warning',
  'success',
  'attention',
  'border',
  'input-stroke',
];
const diffs = ['diff-add', 'diff-add-number', 'diff-remove', 'diff-remove-number'];
const texts = ['foreground', 'muted-foreground', 'subtle-foreground', 'accent-ink', 'error-ink'];
/**
 * These get a longer prefix than the colors: "sm" becomes `var(--text-sm)`.
 */
const sizes = ['2xs', 'xs', 'sm', 'md', 'lg', 'xl', '2xl'];

/**
 * The name is key, caption and variable in one, so a list must not repeat a name.
 */
const swatches = (names: string[]) =>
  names.map((name) => (
    <State key={name} label={name}>
      <span className="swatch" style={{ background: `var(--${name})` }} />
    </State>
  ));

export function DesignTokenSamples() {
  return (
    <>
      <ComponentSample name="Surfaces">{swatches(surfaces)}</ComponentSample>
      <ComponentSample name="Colors">{swatches(colors)}</ComponentSample>
      <ComponentSample name="Lines of a diff">{swatches(diffs)}</ComponentSample>
      <ComponentSample name="Text" stacked>
        {texts.map((name) => (
          <span key={name} style={{ color: `var(--${name})` }}>
            {name}: 1,204 files in 37 folders
          </span>
        ))}
      </ComponentSample>
      <ComponentSample name="Type" stacked>
        {sizes.map((size) => (
          <span key={size} style={{ fontSize: `var(--text-${size})`, lineHeight: 1.4 }}>
            {size}: Build software with agents
          </span>
        ))}
        <code>mono: const total = items.length * 0.1;</code>
      </ComponentSample>
    </>
  );
}
