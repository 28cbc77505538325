// The words that rates and capacities are made of.
import { wordClass } from './word-class.ts';

export const CAPACIDAD = wordClass(`
  concurrentes concurrent simultaneos simultaneas simultaneous paralelamente capacity capacidad limit limits cap caps
  threshold thresholds ceiling ceilings umbral umbrales limite limites tope topes maximos maximas minimos minimas
  permitidos permitidas allowed paralelos paralelas parallel concurrently simultaneously simultaneamente
  concurrentemente
`);

/** The prepositions after which "el mes" is a span of time and not a rate. */
export const PREP_ANTES = wordClass('in en within dentro under bajo a al de del por para desde hasta con sin');

/** Periods, matched on the text as written, hence with and without accents. */
export const PERIOD_WORD = wordClass(`
  mes día dia hora semana año ano minuto segundo trimestre quincena lote semestre bimestre sprint jornada turno ciclo
  iteración iteracion min seg sec ms hr sem mo yr wk month day hour week year minute second quarter fortnight batch
  semester shift cycle iteration run
`);

export const DAY_PART = wordClass(`
  noche madrugada mañana manana tarde night morning afternoon evening noches tardes mañanas mananas madrugadas nights
  mornings afternoons evenings
`);

export const RATE_ADJECTIVE = wordClass(`
  diario diaria diarios diarias semanal semanales mensual mensuales anual anuales quincenal quincenales trimestral
  trimestrales bimestral bimestrales semestral semestrales diariamente semanalmente mensualmente anualmente
  quincenalmente trimestralmente bimestralmente semestralmente daily weekly monthly yearly hourly nightly biweekly
  fortnightly quarterly bimonthly biannual biannually semiannual semiannually
`);

export const WEEKDAY = wordClass(`
  lunes martes miercoles jueves viernes sabado sabados domingo domingos monday mondays tuesday tuesdays wednesday
  wednesdays thursday thursdays friday fridays saturday saturdays sunday sundays
`);

export const MONTH = wordClass(`
  enero febrero marzo abril mayo junio julio agosto septiembre setiembre octubre noviembre diciembre january february
  march april may june july august september october november december
`);

/** What a capacity is given for: "por página", "per request". */
export const SHARE_UNIT = wordClass(`
  vez time respuesta response customer persona person nucleo core instancia instance contenedor container trabajador
  pagina paginas page pages pantalla pantallas screen screens vista vistas view views peticion request llamada call
  consulta query tanda bloque cliente client usuario user sesion session conexion connection nodo node worker hilo
  thread proceso process
`);

/** "Como" followed by one of these compares; before any other word it may set a limit. */
export const NOT_AFTER_COMO = wordClass(`
  el la los las lo un una unos unas the a an su sus mi mis tu tus este esta estos estas ese esa esos esas this that
  these those siempre antes ayer hoy se si que de en con cuando always before usual of in with if when primera primer
  first parte part referencia reference prioridad priority tarea task
`);

export const PERIOD = wordClass(`
  mananas tardes noches madrugadas dia dias day days hora horas hour hours semana semanas week weeks mes meses month
  months ano anos year years minuto minutos minute minutes segundo segundos second seconds jornada jornadas turno
  turnos shift shifts sprint sprints ciclo ciclos cycle cycles iteracion iteraciones trimestre trimestres quarter
  quarters quincena quincenas ejecucion ejecuciones ronda rondas round rounds tick ticks
`);

export const SHORT_UNIT = wordClass('h hr hrs hs d min mins seg segs');

/** The words that name a frequency after "cada", and not a share; also with a final "s". */
export const FREQ_WORD = wordClass(`
  lote quincena trimestre hora dia semana mes meses ano minuto segundo semestre bimestre sprint jornada turno ciclo
  iteracion min seg sec ms hr sem mo yr wk month day hour week year minute second quarter fortnight batch semester
  shift cycle iteration run lunes martes miercoles jueves viernes sabado domingo monday tuesday wednesday thursday
  friday saturday sunday weekday weekend finde
`);

/** "Por" followed by one of these tells a manner or a time; before any other word it is a share. */
export const NOT_A_SHARE = wordClass(`
  completo separado orden prioridad ejemplo favor fin tanto eso ello que si ahora hoy defecto default supuesto error
  casualidad escrito telefono email correo adelantado anticipado duplicado triplicado costumbre lotes tandas bloques
  fases etapas partes batches chunks encima debajo delante detras aqui alli ahi ultimo medio cierto suerte desgracia
  momento el la los las un una unos unas the a an mi tu su mis tus sus este esta ese esa esos esas estos estas cada
  each every hora dia semana mes ano minuto segundo jornada turno sprint ciclo iteracion trimestre quincena manana
  tarde noche madrugada day week month year hour minute second quarter shift cycle lunes martes miercoles jueves
  viernes sabado domingo monday tuesday wednesday thursday friday saturday sunday weekday workday weekend finde horas
  dias semanas meses anos minutos segundos jornadas turnos sprints ciclos iteraciones trimestres quincenas mananas
  tardes noches madrugadas days weeks months years hours minutes seconds quarters shifts cycles runs
`);
