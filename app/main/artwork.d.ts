/** The build puts small pictures into the script as data addresses. */
declare module '*.png' {
  const dataUrl: string;
  export default dataUrl;
}
