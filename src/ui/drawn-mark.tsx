/** A company's mark from the set of icons, in the colour of the text around it. */
export const DrawnMark = ({ drawing, size }: { drawing: string; size: number }) => (
  <span
    aria-hidden
    style={{ display: 'inline-flex', flex: 'none', fontSize: size }}
    // biome-ignore lint/security/noDangerouslySetInnerHtml: our own build put these files here.
    dangerouslySetInnerHTML={{ __html: drawing.replace(/<title>.*?<\/title>/, '') }}
  />
);
