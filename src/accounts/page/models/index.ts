export { providerOf } from '../../catalog/catalog.ts';
export { openLoopModelChooser, openMainModelChooser, selectHouseModel, selectMainModel } from './choosers.ts';
export { appModelSettled, followModels, refreshModelCatalog, refreshModels, startModels } from './refresh.ts';
export {
  appModel,
  claudeSelectedModel,
  codexSelectedModel,
  effortOf,
  grokSelectedModel,
  MODEL_CATALOG,
  modelDisplayName,
  modelName,
  modelState,
  opusPorDefecto,
} from './state.ts';
