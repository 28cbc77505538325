// Nouns that stop a number from counting, without accents. One word too many only loses a counter.
import { wordClass } from './word-class.ts';

/** Sizes of a text, items of one deliverable, and units of data, time and physics. */
export const NOMBRES_TAMANO = wordClass(`
  palabras words wds wrds caracteres pulsaciones keystrokes chars characters tokens bits bytes megas gigas teras
  pixeles pixels segundos seconds secs segs minutos minutes mins horas hours hrs dias days semanas weeks meses months
  anos anios years cms metros meters metres mts millas miles pulgadas inches pies gramos grams kilos toneladas tons
  litros liters litres grados degrees fps hercios renglones lineas lines paginas pages pags sheets screens pantallas
  folios hojas cuartillas carillas parrafos paragraphs frases sentences letras letters filas rows columnas columns
  capitulos chapters secciones sections diapositivas slides fotogramas frames cuadros keyframes vinetas bullets signos
  nombres names ideas preguntas questions keywords hashtags titulos titles vocablos voces oraciones titulares
  headlines diapos paras laminas transparencias silabas syllables escenas scenes stanzas verses galones gallons
  hectareas hectares acres gigs onzas ounces yardas yards subtitulos subtitles apartados epigrafes acotaciones
  estrofas versos puntos items registros records entries datos glifos glyphs bloques blocks takeaways terminos terms
  respuestas answers entradas digitos digits cifras simbolos symbols numeros numbers espacios spaces emojis vatios
  watts voltios volts amperios amperes amps julios joules newtons decibelios decibels lumenes lumens nudos knots
  leguas leagues varas quilates carats grafemas graphemes fonemas phonemes vocales vowels consonantes consonants
  paragrafos consejos tips pasos steps ejemplos examples razones reasons trucos tricks claves mitos myths quotes
  beneficios benefits recomendaciones recommendations ganchos hooks prompts esloganes slogans ventajas hacks learnings
  pautas motivos maneras formas ways curiosidades secretos secrets habitos habits senales signs insights tacticas
  tactics estrategias strategies reflexiones afirmaciones affirmations chistes jokes adivinanzas riddles refranes
  proverbios proverbs lecciones lessons facts trivia mandamientos commandments phrases reflections morals metaforas
  metaphors analogias analogies anecdotas anecdotes definiciones definitions sinonimos synonyms antonimos antonyms
  aforismos aphorisms dichos sayings moralejas morfemas morphemes lexemas lexemes vocables ohmios paraules veces times
  points headings encabezados planas pliegos tags calorias calories trimestres quincenas semestres bimestres jornadas
  turnos shifts sprints ciclos cycles iteraciones iterations decadas decades siglos centuries lustros milenios
  semesters octetos octets enunciados subheadings footnotes tabulaciones emoticonos emoticons fojas ptos tardes
  afternoons noches nights madrugadas mananas mornings evenings quarters fortnights milesimas centesimas decimas
  thousandths hundredths tenths milesimos centesimos decimos millonesimas millonesimos milis msecs msegs usecs micros
  nanos millionths decibeles radianes dbs pascales pascals kelvins picas ticks atmosferas atmospheres teslas faradios
  henrios culombios becquerelios becquerels sieverts grays angstroms candelas luxes baudios bauds bpms kcals
  porcientos bares hertzs celsius locs radians moles siemens hertzios keys margenes margins opacidades sombras micras
  porcentajes percentages arboles trees hallazgos subtitulares indicaciones etiquetas endnotes repeticiones
  repetitions vueltas laps decimales decimals linies
`);

export const UNIT_PREFIXES = wordClass(`
  quecto ronto yocto zepto atto femto pico nano micro mili milli centi deci deca deka hecto kilo quilo mega giga tera
  peta exa zetta yotta ronna quetta kibi mebi gibi tebi pebi exbi zebi yobi
`);

/** The sizes of a text, which are recognised even with one wrong letter. */
export const TEXTO = wordClass(`
  palabras caracteres characters paginas parrafos paragraphs lineas renglones tokens letras silabas syllables
  sentences oraciones secciones capitulos diapositivas
`);

/** Money and identifiers. */
export const NO_ES_UNIDAD = wordClass(`
  euros dolares dollars pesos libras lbs pounds yenes francos reales soles centimos centavos cents pesetas rupias
  rupees liras yuanes rublos rubles roubles francs bitcoins versiones versions puertos ports errores errors codigos
  codes coronas crowns
`);

export const SCREEN_SYMBOLS = wordClass(`
  em rem ex ch lh rlh vw vh vmin vmax dvw dvh dvmin dvmax svw svh svmin svmax lvw lvh lvmin lvmax cqw cqh cqi cqb
  cqmin cqmax px pt dpi ppi ppp deg grad turn
`);

/** Function words that an added "s" would turn into a unit symbol. */
export const NEVER_SYMBOLS = wordClass(`
  en in el la lo un de al mi tu su si no ya es se te le me on at by of to is it as an or if we he do go ni os
`);

/** What a program is configured with: "implementa 300 hilos" sets a capacity. */
export const RECURSO = wordClass(`
  hilos threads conexiones connections workers procesos processes reintentos retries intentos attempts sockets slots
  replicas instancias instances pods nodos nodes contenedores containers particiones partitions shards colas queues
  buffers peticiones requests sesiones sessions usuarios users clientes clients canales channels servidores servers
  maquinas machines cores nucleos licencias licenses licences asientos seats plazas goroutines pools vcpus cpus gpus
  colores colors colours epocas epochs rondas rounds dimensiones dimensions neuronas neurons filtros filters objetos
  objects capas layers trabajadores consumidores consumers descriptores descriptors credenciales credentials permisos
  permissions ranuras estimadores estimators buckets batches timeouts elementos particulas particles marcadores
  markers sprites celdas cells generaciones generations creditos credits cupos clusters
`);
