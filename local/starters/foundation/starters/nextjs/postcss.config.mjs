/**
 * Processes the stylesheets with Tailwind's PostCSS plugin, using its default options.
 */
export default { plugins: { '@tailwindcss/postcss': {} } };
