// The members that every table, view and data entity has without declaring them.

export const RECORD_FIELDS = (
  'CreatedBy CreatedDateTime CreatedTransactionId DataAreaId ModifiedBy ModifiedDateTime ModifiedTransactionId ' +
  'Partition RecId RecVersion TableId'
).split(' ')

export const RECORD_METHODS = (
  'aosValidateDelete aosValidateInsert aosValidateRead aosValidateUpdate canSubmitToWorkflow caption clear company ' +
  'concurrencyModel context data dataSource defaultField defaultRow delete disableCache doDelete doInsert doUpdate ' +
  'equal getFieldValue getPhysicalTableName getSQLStatement initValue insert isFormDataSource isTempDb isTmp ' +
  'joinChild joinParent linkPhysicalTableInstance merge modifiedField modifiedFieldValue next orig postLoad ' +
  'recordLevelSecurity renamePrimaryKey reread selectForUpdate selectLocked selectWithRepeatableRead setConnection ' +
  'setTmp setTmpData skipAosValidation skipBusinessEvents skipDatabaseLog skipDataMethods skipDeleteActions ' +
  'skipDeleteMethod skipEvents skipPostLoad skipTTSCheck takeOwnershipOfTempDBTable toolTipField toolTipRecord ' +
  'update validateDelete validateField validateFieldValue validateWrite wasCached write'
).split(' ')
