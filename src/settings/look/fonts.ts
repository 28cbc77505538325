export const SYSTEM_DEFAULT = 'System default';

const FACES = `
  ABeeZee, Archivo, Bebas Neue, Bitter, Cascadia Code, Caveat, Comfortaa, Consolas, Cormorant, Crimson Text,
  Dancing Script, DejaVu Mono, DM Sans, DM Serif Display, EB Garamond, Enriqueta, Exo 2, Fantasque Sans Mono,
  Fira Code, Fira Mono, Fira Sans, Geist Mono, Geist Sans, Hack, IBM EGA, IBM Plex Mono, Inconsolata, Inter,
  JetBrains Mono, Josefin Sans, Karla, Lato, Liberation Mono, Libre Baskerville, Lobster, Lora, Maitree, Manrope,
  Menlo, Merriweather, Monaco, Monospace, Montserrat, Mulish, Noto Sans, Nunito, Open Sans, Oswald, Outfit,
  Pacifico, Playfair Display, Poppins, PT Sans, PT Serif, Quattrocento Sans, Quicksand, Raleway, Roboto,
  Roboto Mono, Roboto Slab, Rubik, SF Mono, Source Code Pro, Source Sans 3, Space Mono, Spectral, System Mono,
  System Sans, Ubuntu Mono, Victor Mono, VT323, Work Sans, Zilla Slab`;

export const FONT_LIST = [SYSTEM_DEFAULT, ...FACES.split(',').map((face) => face.trim())];

const SYSTEM_SANS = "-apple-system, BlinkMacSystemFont, 'Segoe UI', sans-serif";

const STACKS: Record<string, string> = {
  [SYSTEM_DEFAULT]: SYSTEM_SANS,
  'System Sans': SYSTEM_SANS,
  'System Mono': "ui-monospace, SFMono-Regular, 'SF Mono', Menlo, Monaco, Consolas, 'Segoe UI Mono', monospace",
  Monospace: 'monospace',
};

export const familyOf = (name: string) => (name === 'Geist Sans' ? 'Geist' : name);

/** The `font-family` that draws an entry of the list. */
export const fontStack = (name: string) => STACKS[name] ?? `"${familyOf(name)}", var(--ui-font)`;
