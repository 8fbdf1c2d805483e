/** The product's logo, in the colour of the surrounding text. Its name stands beside it. */
export const Mark = ({ size = 20 }: { size?: number }) => (
  <svg width={size} height={size} viewBox="0 0 24 24" fill="none" aria-hidden>
    <path d="M3.4 20.2V4.9L12 13.6l8.6-8.7v15.3" stroke="currentColor" strokeWidth="2.7" />
  </svg>
);
