// The words that give an order its shape.
import { wordClass } from './word-class.ts';

/** Verbs that can head an order. */
export const PIDE_TRABAJO = wordClass(`
  implementa implementar haz hacer procesa procesar completa completar revisa revisar traduce traducir migra migrar
  aplica aplicar corrige corregir escribe escribir genera generar convierte convertir termina terminar implement
  process complete review translate migrate apply fix write generate convert finish
`);

/** The verbs that open a plan. Other work arrives as text, without actions that could move a counter. */
export const VERBO_DE_OBRA = wordClass(`
  implementa implementar procesa procesar revisa revisar migra migrar implement process review migrate
`);

/** Determiners and quantifiers, without accents. */
export const DET = wordClass(`
  the a an los las el la lo un una unos unas this that these those estos estas esos esas este esta ese esa aquel
  aquella aquellos aquellas dicho dicha dichos dichas mi mis tu tus su sus nuestro nuestra nuestros nuestras vuestro
  vuestra vuestros vuestras my your our their its his her otro otra otros otras other another todo toda todos todas
  all cualquier muchos muchas many pocos pocas few varios varias several ambos ambas both primer primera primero
  primeros primeras first ultimo ultima ultimos ultimas last siguiente siguientes following next proximo proxima
  proximos proximas restante restantes remaining demas mismo misma mismos mismas same
`);

/** Prepositions and approximators, with their accents. */
export const MIDE = wordClass(`
  de del of en in al at con with sin without sobre about para for hasta hacia por by a antes después despues durante
  tras after before across under within below over to entre between from desde menos más mas least most mín min mínimo
  minimo minimum máx max máximo maximo maximum casi circa unos unas approximately aproximadamente aprox approx around
  roughly than through
`);

export const CONJUNCION = wordClass('& y e o u and or but pero luego then plus yet además tambien también also');

/** Signs that make the number behind them an aside or a comparison. */
export const ABRE = wordClass('( { [ : , ; = … . — – − ‐ ~ / | > < ≥ ≤ ≈ ± × * -');
