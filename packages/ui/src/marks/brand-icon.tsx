import { LOGO_PATHS, type LogoName } from "@quillmere/brand/logos.ts";

export interface BrandIconProps {
  name: LogoName;
  className?: string;
}

/** An outside tool's own mark, in the colour of the text around it. */
export function BrandIcon({ name, className }: BrandIconProps) {
  return (
    <svg
      viewBox="0 0 24 24"
      className={className}
      fill="currentColor"
      data-testid={`brand-${name}`}
      aria-hidden
      focusable={false}
    >
      <path d={LOGO_PATHS[name]} />
    </svg>
  );
}
